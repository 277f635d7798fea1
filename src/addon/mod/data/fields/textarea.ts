import { Component } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';

import { AddonModDataProvider } from '../providers/data';
import { AddonModDataFieldBaseComponent } from './field-base';

/** A text with markup. It is looked for with plain words. */
@Component({
  selector: 'addon-mod-data-field-textarea',
  imports: [CoreComponentsModule, CoreDirectivesModule, FormsModule],
  template: `@if (isShowOrListMode()) {
      @if (value) {
        <core-format-text
          contextLevel="module"
          [text]="value.content"
          [component]="component"
          [componentId]="database.coursemodule"
          [contextInstanceId]="database.coursemodule"
          [courseId]="database.course"
        />
      }
    } @else if (mode === 'edit') {
      <span [core-mark-required]="isRequired"></span>
      <core-rich-text-editor
        [name]="control"
        [placeholder]="field.name"
        [component]="component"
        [componentId]="database.coursemodule"
        [(ngModel)]="values[control]"
      />
    } @else {
      <input
        type="text"
        class="core-input"
        [attr.name]="control"
        [attr.aria-label]="field.name"
        [placeholder]="field.name"
        [(ngModel)]="values[control]"
      />
    }`,
})
export class AddonModDataFieldTextareaComponent extends AddonModDataFieldBaseComponent {
  readonly component = AddonModDataProvider.COMPONENT;
}
