import { Component, Input, numberAttribute } from '@angular/core';

import { CoreTranslatePipe } from '@pipes/translate';

/** A bar filled to a percentage, with its value in words. */
@Component({
  selector: 'core-progress-bar',
  imports: [CoreTranslatePipe],
  template: `<div
      class="core-progress"
      role="progressbar"
      [attr.aria-label]="'core.progress' | translate"
      aria-valuemin="0"
      aria-valuemax="100"
      [attr.aria-valuenow]="percentage"
      [attr.aria-valuetext]="text || null"
    >
      <div class="core-progress-fill" [style.width.%]="percentage"></div>
    </div>
    <bdi class="core-progress-text" aria-hidden="true">{{
      text || ('core.percentagenumber' | translate: { $a: percentage })
    }}</bdi>`,
  styleUrl: 'progress-bar.scss',
})
export class CoreProgressBarComponent {
  @Input({ transform: numberAttribute }) progress = 0;
  /** Ready text that is shown in place of the number. */
  @Input() text?: string;

  get percentage(): number {
    return Math.min(100, Math.max(0, Math.floor(this.progress || 0)));
  }
}
