import { Component, Input } from '@angular/core';

import { type Flag, flag } from '@classes/flag';

import { CoreIconComponent } from '../icon/icon';

/** Stands where a list has nothing to show: says what would be here. What it holds comes below the message. */
@Component({
  selector: 'core-empty-box',
  imports: [CoreIconComponent],
  template: `<div class="core-empty-box" [class.core-empty-box-inline]="inline || (!image && !icon)">
    <div class="core-empty-box-content">
      @if (icon) {
        <core-icon [name]="icon" />
      } @else if (image) {
        <img [src]="image" alt="" role="presentation" />
      }
      @if (message) {
        <p [class.padding-top]="image || icon">{{ message }}</p>
      }
      <ng-content />
    </div>
  </div>`,
  styleUrl: 'empty-box.scss',
})
export class CoreEmptyBoxComponent {
  @Input() message?: string;
  @Input() icon?: string;
  /** Address of a picture, for want of an icon. */
  @Input() image?: string;
  /** Takes only the room that it needs. */
  @Input({ transform: flag }) inline: Flag = false;
}
