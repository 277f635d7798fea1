import { Component, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { writeNumber } from '@classes/numbers';
import { CoreTranslateProvider } from '@providers/translate';

import { AddonModDataFieldBaseComponent } from './field-base';

/** A number, with the digits that its writer has given it. */
@Component({
  selector: 'addon-mod-data-field-number',
  imports: [CoreComponentsModule, CoreDirectivesModule, FormsModule],
  template: `@if (isShowOrListMode()) {
      <bdi>{{ written }}</bdi>
    } @else {
      <span [core-mark-required]="isRequired"></span>
      <input
        type="text"
        core-number="exact"
        class="core-input"
        [attr.name]="control"
        [attr.aria-label]="field.name"
        [attr.aria-required]="isRequired || null"
        [placeholder]="field.name"
        [(ngModel)]="values[control]"
      />
    }`,
})
export class AddonModDataFieldNumberComponent extends AddonModDataFieldBaseComponent {
  private readonly translate = inject(CoreTranslateProvider);

  protected get written(): string {
    return writeNumber(this.value?.content ?? '', this.translate.locale);
  }
}
