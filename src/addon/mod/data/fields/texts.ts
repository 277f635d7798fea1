import { Component } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { toWebAddress } from '@providers/utils/url';

import { AddonModDataFieldBaseComponent } from './field-base';

/** A line of text. */
@Component({
  selector: 'addon-mod-data-field-text',
  imports: [CoreComponentsModule, FormsModule],
  template: `@if (isShowOrListMode()) {
      <bdi>{{ value?.content }}</bdi>
    } @else {
      <span [core-mark-required]="isRequired"></span>
      <input
        type="text"
        class="core-input"
        [attr.name]="control"
        [attr.aria-label]="field.name"
        [attr.aria-required]="isRequired || null"
        [placeholder]="field.name"
        [(ngModel)]="values[control]"
      />
    }`,
})
export class AddonModDataFieldTextComponent extends AddonModDataFieldBaseComponent {}

/** An address, which opens as any other link. */
@Component({
  selector: 'addon-mod-data-field-url',
  imports: [CoreComponentsModule, CoreDirectivesModule, FormsModule],
  template: `@if (isShowOrListMode()) {
      @if (value?.content) {
        <a core-link capture="true" dir="ltr" [href]="toWebAddress(value!.content)">{{ value!.content }}</a>
      }
    } @else {
      <span [core-mark-required]="isRequired"></span>
      <input
        type="url"
        class="core-input"
        dir="ltr"
        [attr.name]="control"
        [attr.aria-label]="field.name"
        [attr.aria-required]="isRequired || null"
        [placeholder]="field.name"
        [(ngModel)]="values[control]"
      />
    }`,
  styles: `
    a {
      overflow-wrap: anywhere;
    }
  `,
})
export class AddonModDataFieldUrlComponent extends AddonModDataFieldBaseComponent {
  protected readonly toWebAddress = toWebAddress;
}
