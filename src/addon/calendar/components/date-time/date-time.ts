import { Component, type ElementRef, Input, ViewChild } from '@angular/core';
import { type FormControl, ReactiveFormsModule } from '@angular/forms';

import { CoreIconComponent } from '@components/icon/icon';
import { CoreFormatDatePipe } from '@pipes/format-date';

/** A field for a date with its time. The browser writes it in its own way, so that shows only while somebody types. */
@Component({
  selector: 'addon-calendar-date-time',
  imports: [CoreFormatDatePipe, CoreIconComponent, ReactiveFormsModule],
  templateUrl: 'date-time.html',
  styleUrl: 'date-time.scss',
})
export class AddonCalendarDateTimeComponent {
  @Input({ required: true }) control!: FormControl<string>;
  /** Of the field, for its label. */
  @Input() fieldId?: string;
  @Input() label?: string;
  @Input() min?: string;
  @Input() max?: string;
  @Input() required = false;

  @ViewChild('field') private field!: ElementRef<HTMLInputElement>;

  protected get time(): number {
    return new Date(this.control.value).getTime();
  }

  protected open(): void {
    try {
      this.field.nativeElement.showPicker();
    } catch {
      // Without one the date can be typed.
    }
  }
}
