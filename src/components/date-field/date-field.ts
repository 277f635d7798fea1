import { Component, Input, ViewEncapsulation } from '@angular/core';

import { CoreIconComponent } from '../icon/icon';

/**
 * Stands around the browser's own field for a date. The browser writes it in its own language and order, whatever those of
 * the application are, so that shows only while somebody types.
 *
 *     <core-date-field [shown]="time | coreFormatDate: 'strftimedate'">
 *       <input type="date" class="core-input" … />
 *     </core-date-field>
 */
@Component({
  selector: 'core-date-field',
  imports: [CoreIconComponent],
  template: `<span class="core-input" aria-hidden="true">
      <span>{{ shown }}</span>
      <core-icon name="calendar-outline" />
    </span>
    <ng-content />`,
  styleUrl: 'date-field.scss',
  // The field belongs to others.
  encapsulation: ViewEncapsulation.None,
  host: { '(click)': 'open($event)' },
})
export class CoreDateFieldComponent {
  /** The date, ready to be read. */
  @Input({ required: true }) shown?: string;

  protected open({ target }: Event): void {
    try {
      (target as HTMLInputElement).showPicker();
    } catch {
      // Without one the date can be typed.
    }
  }
}
