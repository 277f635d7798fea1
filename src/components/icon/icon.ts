import { Component, Input } from '@angular/core';
import { IonIcon } from '@ionic/angular/ion-icon';

import { type Flag, flag, flagOn } from '@classes/flag';

/** Icons that point along the line, besides the arrows, which the screen framework turns by itself. */
const DIRECTED = /^(enter|exit|log-(in|out)|paper-plane|redo|return-|send|undo|fa-(reply|sign-(in|out)))/;

/** Draws an icon by name: "fa-" names and the screen framework's names alike. Without a label it is decoration. */
@Component({
  selector: 'core-icon',
  imports: [IonIcon],
  template: `<ion-icon
    [name]="iconName"
    [attr.color]="null"
    [attr.flip-rtl]="isDirected || null"
    [class.core-icon-slash]="slash"
    [class.core-icon-fixed]="fixedWidth || fixed"
    [style.color]="color ? 'var(--ion-color-' + color + ')' : null"
    [attr.aria-hidden]="label || ariaLabel ? null : 'true'"
    [attr.role]="label || ariaLabel ? 'img' : null"
    [attr.aria-label]="label || ariaLabel || null"
    ><span class="core-icon-unknown"></span
  ></ion-icon>`,
  styleUrl: 'icon.scss',
})
export class CoreIconComponent {
  @Input() name = '';
  /** A colour name of the theme. */
  @Input() color?: string | string[] | null;
  @Input({ transform: flag }) slash: Flag = false;
  /** Off: the outline of a framework icon, which is filled otherwise. */
  @Input({ transform: flagOn }) isActive: Flag = true;
  /** Name for the look that the application has on every platform. */
  @Input() md?: string;
  @Input() ios?: string;
  /** Icons in a column line up. Templates write it in two ways, and the label too. */
  @Input({ transform: flag }) fixedWidth: Flag = false;
  @Input({ alias: 'fixed-width', transform: flag }) fixed: Flag = false;
  @Input() ariaLabel?: string | null;
  @Input() label?: string | null;

  protected get isDirected(): boolean {
    return DIRECTED.test(this.iconName);
  }

  protected get iconName(): string {
    // Older names may say for which platform's look they are.
    const name = (this.md || this.name || '').replace(/^(md-|ios-(?!arrow))/, '');

    return this.isActive || /^(fa|logo)-|-(outline|sharp)$/.test(name) ? name : `${name}-outline`;
  }
}
