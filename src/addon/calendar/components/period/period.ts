/*
 * Shows a name between two buttons and tells the host which one was pressed. It changes nothing
 * itself: the host moves on and passes in the new name, which `aria-live` has screen readers
 * announce once they have finished speaking. Without `canNavigate` only the name is left.
 */
import { Component, EventEmitter, Input, Output } from '@angular/core';

import { CoreIconComponent } from '@components/icon/icon';
import { CoreTranslatePipe } from '@pipes/translate';

/** The name of the day or month that a page shows, between the ways to the one before and the one after. */
@Component({
  selector: 'addon-calendar-period',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `@if (canNavigate) {
      <button
        type="button"
        class="core-icon-button"
        [attr.aria-label]="previousLabel | translate"
        [title]="previousLabel | translate"
        (click)="previous.emit()"
      >
        <core-icon name="ios-arrow-back" />
      </button>
    }
    <h2 aria-live="polite">{{ name }}</h2>
    @if (canNavigate) {
      <button
        type="button"
        class="core-icon-button"
        [attr.aria-label]="nextLabel | translate"
        [title]="nextLabel | translate"
        (click)="next.emit()"
      >
        <core-icon name="ios-arrow-forward" />
      </button>
    }`,
  styleUrl: 'period.scss',
})
export class AddonCalendarPeriodComponent {
  /**
   * Ready text, unlike the labels, which go through the translate pipe.
   */
  @Input({ required: true }) name!: string;
  @Input() canNavigate = true;
  /** Translation keys. */
  @Input() previousLabel = 'core.previous';
  @Input() nextLabel = 'core.next';

  @Output() readonly previous = new EventEmitter<void>();
  @Output() readonly next = new EventEmitter<void>();
}
