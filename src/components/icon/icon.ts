import { Component, Input } from '@angular/core';
import { IonIcon } from '@ionic/angular/ion-icon';

import { CoreUtilsProvider } from '@providers/utils/utils';
import { inject } from '@angular/core';

/** Draws an icon by name: "fa-" names and the screen framework's names alike. Without a label it is decoration. */
@Component({
  selector: 'core-icon',
  imports: [IonIcon],
  template: `<ion-icon
    [name]="md || name"
    [attr.color]="null"
    [class.core-icon-slash]="isSet(slash)"
    [class.core-icon-fixed]="isSet(fixedWidth)"
    [style.color]="color ? 'var(--ion-color-' + color + ')' : null"
    [attr.aria-hidden]="ariaLabel ? null : 'true'"
    [attr.role]="ariaLabel ? 'img' : null"
    [attr.aria-label]="ariaLabel || null"
  />`,
  styleUrl: 'icon.scss',
})
export class CoreIconComponent {
  @Input() name = '';
  @Input() color?: string;
  @Input() slash?: boolean | string;
  @Input() isActive?: boolean | string;
  @Input() md?: string;
  @Input() ios?: string;
  @Input('fixed-width') fixedWidth?: boolean | string;
  @Input('label') ariaLabel?: string;

  private readonly utils = inject(CoreUtilsProvider);

  /** An attribute without a value counts as set. */
  protected isSet(flag: boolean | string | undefined): boolean {
    return flag === '' || this.utils.isTrueOrOne(flag);
  }
}
