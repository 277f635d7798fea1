import { Component, Input } from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CoreTranslatePipe } from '@pipes/translate';

import { CoreIconComponent } from '../icon/icon';

/** Shows an asterisk behind the label of a field that has to be filled in. */
@Component({
  selector: '[core-mark-required], [coreMarkRequired]',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `<ng-content />
    @if (coreMarkRequired) {
      <span class="core-input-required-asterisk" [title]="requiredLabel | translate">
        <core-icon name="medical" [label]="requiredLabel | translate" />
      </span>
    }`,
  styleUrl: 'mark-required.scss',
})
export class CoreMarkRequiredComponent {
  coreMarkRequired = false;

  protected readonly requiredLabel = 'core.required';

  @Input('core-mark-required') set attribute(value: Flag) {
    this.coreMarkRequired = flag(value);
  }

  /** The same by its other name. */
  @Input('coreMarkRequired') set property(value: Flag) {
    this.coreMarkRequired = flag(value);
  }
}
