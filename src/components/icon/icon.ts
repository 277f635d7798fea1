import { Component, type ElementRef, Input, type OnChanges, ViewChild } from '@angular/core';

import { type Flag, flag, flagOn } from '@classes/flag';

import { findDrawing } from './drawings';

/** Icons that point along the line. */
const DIRECTED =
  /arrow|caret|chevron|^(enter|exit|log-(in|out)|paper-plane|redo|return-|send|undo|fa-(reply|sign-(in|out)))/;

/** Draws an icon by name: "fa-" names and the screen framework's names alike. Without a label it is decoration. */
@Component({
  selector: 'core-icon',
  template: `<span
    #place
    class="core-icon-place"
    [class.core-icon-directed]="isDirected"
    [class.core-icon-slash]="slash"
    [class.core-icon-fixed]="fixedWidth || fixed"
    [style.color]="color ? 'var(--ion-color-' + color + ')' : null"
    [attr.aria-hidden]="label || ariaLabel ? null : 'true'"
    [attr.role]="label || ariaLabel ? 'img' : null"
    [attr.aria-label]="label || ariaLabel || null"
  ></span>`,
  styleUrl: 'icon.scss',
})
export class CoreIconComponent implements OnChanges {
  @ViewChild('place', { static: true }) private place!: ElementRef<HTMLElement>;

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

  private shownName?: string;

  ngOnChanges(): void {
    const name = this.iconName.toLowerCase();
    if (name !== this.shownName) {
      this.shownName = name;
      const drawing = findDrawing(name);
      if (drawing instanceof Promise) {
        void drawing.then((loaded) => name === this.shownName && this.show(loaded));
      } else {
        this.show(drawing);
      }
    }
  }

  private show(drawing?: SVGElement): void {
    const place = this.place.nativeElement;
    place.replaceChildren(...(drawing ? [drawing.cloneNode(true)] : []));
    place.classList.toggle('core-icon-unknown', !drawing && !!this.shownName);
  }

  protected get isDirected(): boolean {
    return DIRECTED.test(this.iconName);
  }

  protected get iconName(): string {
    // Older names may say for which platform's look they are.
    const name = (this.md || this.name || '').replace(/^(md-|ios-(?!arrow))/, '');

    return this.isActive || /^(fa|logo)-|-(outline|sharp)$/.test(name) ? name : `${name}-outline`;
  }
}
