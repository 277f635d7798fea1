/*
 * Ties a time in seconds to the text of an input field, in both directions. New inputs and the
 * first view write into the field; `read` takes what was typed and emits it. The field is
 * rewritten only when its text means another time than the input, so a value that comes back from
 * the host after typing leaves it alone.
 */
import {
  type AfterViewInit,
  Component,
  type ElementRef,
  EventEmitter,
  Input,
  type OnChanges,
  Output,
  ViewChild,
  inject,
} from '@angular/core';

import { CoreDateFieldComponent } from '@components/date-field/date-field';
import { CoreFormatDatePipe } from '@pipes/format-date';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

/** A field for a date with its time. */
@Component({
  selector: 'addon-calendar-date-time',
  imports: [CoreDateFieldComponent, CoreFormatDatePipe],
  templateUrl: 'date-time.html',
})
export class AddonCalendarDateTimeComponent implements AfterViewInit, OnChanges {
  /** In seconds, like the next two; nothing while the field is empty. */
  @Input({ required: true }) time?: number;
  @Input() min?: number;
  @Input() max?: number;
  /** Of the field, for its label. */
  @Input() fieldId?: string;
  @Input() label?: string;
  @Input() required = false;
  @Output() readonly timeChange = new EventEmitter<number | undefined>();

  @ViewChild('field') private field?: ElementRef<HTMLInputElement>;
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  ngOnChanges(): void {
    this.write();
  }

  /**
   * The first `ngOnChanges` comes before the view, when `write` finds no field yet.
   */
  ngAfterViewInit(): void {
    this.write();
  }

  protected toText(time?: number): string {
    // Seconds become milliseconds here. 0 counts as no time and leaves the field empty.
    return time ? this.timeUtils.toDatetimeFormat(time * 1000).slice(0, 16) : '';
  }

  protected read(): void {
    this.time = this.typed;
    this.timeChange.emit(this.time);
  }

  private get typed(): number | undefined {
    const { value } = this.field!.nativeElement;

    return value ? this.timeUtils.convertToTimestamp(value) : undefined;
  }

  /** Who is typing keeps the place. */
  private write(): void {
    if (this.field && this.typed !== this.time) {
      this.field.nativeElement.value = this.toText(this.time);
    }
  }
}
