/*
 * Draws one month as weeks of days and moves between months by button or arrow key. Year, month
 * and focused day are the state; `layOut` derives the rest from them, the filter and the loaded
 * period. It runs before the first load, when the loader shows a period, and when a check finds
 * that the filter, the categories, the date or the language has changed. A move to another month
 * drops the old period first, so the bare days stand there while the events load.
 */
import { Component, type DoCheck, ElementRef, EventEmitter, Input, type OnInit, Output, inject } from '@angular/core';
import dayjs from 'dayjs';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { type AddonCalendarEventRecord, type AddonCalendarFilterRecord, newFilter } from '../../classes/events';
import {
  type AddonCalendarDayNameRecord,
  type AddonCalendarDayRecord,
  type AddonCalendarWeekRecord,
  dayNamesOf,
  weekRuleOf,
  weeksOf,
} from '../../classes/month';
import { AddonCalendarProvider } from '../../providers/calendar';
import {
  AddonCalendarHelperProvider,
  type AddonCalendarPeriod,
  type AddonCalendarPeriodAnswer,
} from '../../providers/helper';
import { AddonCalendarPeriodComponent } from '../period/period';
import { AddonCalendarWaitingComponent } from '../waiting/waiting';

/** How many events a day lists where there is room. One more would take the line that says how many there are. */
const MAX_LINES = 4;

/** A month of the calendar. */
@Component({
  selector: 'addon-calendar-calendar',
  imports: [AddonCalendarPeriodComponent, AddonCalendarWaitingComponent, CoreComponentsModule, CorePipesModule],
  templateUrl: 'calendar.html',
  styleUrl: 'calendar.scss',
})
export class AddonCalendarCalendarComponent implements OnInit, DoCheck {
  @Input() startYear?: number;
  /** Counts from 1. */
  @Input() startMonth?: number;
  /**
   * `newFilter()` runs for each instance, so two calendars without a filter from their host don't
   * share one object.
   */
  @Input() filter: AddonCalendarFilterRecord = newFilter();
  @Input() canNavigate = true;
  @Input() displayNavButtons = true;

  @Output() readonly onDayClicked = new EventEmitter<{ day: number; month: number; year: number }>();
  @Output() readonly onEventClicked = new EventEmitter<number>();

  private readonly calendar = inject(AddonCalendarProvider);
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly helper = inject(AddonCalendarHelperProvider);
  private readonly translate = inject(CoreTranslateProvider);
  /** The language that the application speaks says less of where the user lives than that of the device. */
  private readonly rule = weekRuleOf(navigator.language || this.translate.locale);

  readonly content = new CoreLoader<AddonCalendarPeriod, unknown, AddonCalendarPeriodAnswer>({
    fetch: ({ siteId, preSets }) => {
      // Read at the time of the fetch, so a restart after a change of month asks for the month
      // that is shown then.
      const { firstDay } = this;

      // The end is the first moment of the next month, not a fixed number of days on: April runs
      // from 1 April 00:00 to 1 May 00:00, local time.
      return this.helper.readPeriod(firstDay.unix(), firstDay.add(1, 'month').unix(), siteId, preSets);
    },
    addOwnWork: (answer, work) => this.helper.addOwnEvents(answer, work),
    invalidate: (siteId) => this.calendar.invalidateEvents(siteId),
    onShown: (period) => {
      this.period = period;
      this.layOut();
    },
    errorMessage: 'addon.calendar.errorloadevents',
  });

  weekDays: AddonCalendarDayNameRecord[] = [];
  weeks: AddonCalendarWeekRecord[] = [];
  /** Nothing until the events of the month are there. */
  protected period?: AddonCalendarPeriod;
  /**
   * `today` reads `time`, which therefore has to be injected further up: fields are initialised in
   * order.
   */
  year = this.today.year();
  month = this.today.month() + 1;
  /** The day that the keyboard is on. */
  focusedDay = this.today.date();
  private seen = '';

  get periodName(): string {
    return new Intl.DateTimeFormat(this.translate.locale, { month: 'long', year: 'numeric' }).format(
      this.firstDay.toDate(),
    );
  }

  private get today(): dayjs.Dayjs {
    return dayjs(this.time.now());
  }

  get isCurrentMonth(): boolean {
    return this.firstDay.isSame(this.today, 'month');
  }

  get isPastMonth(): boolean {
    return this.firstDay.isBefore(this.today, 'month');
  }

  private get firstDay(): dayjs.Dayjs {
    // `month` counts from 1 and `Date` from 0, so year 2024 and month 3 give 1 March 2024,
    // midnight local time.
    return dayjs(new Date(this.year, this.month - 1, 1));
  }

  ngOnInit(): void {
    // One without the other is ignored, and the calendar stays on today's month.
    if (this.startYear && this.startMonth) {
      this.year = this.startYear;
      this.month = this.startMonth;
      // `isCurrentMonth` reads the year and month that were just set, so this has to come after
      // them.
      this.focusedDay = this.isCurrentMonth ? this.focusedDay : 1;
    }
    // The days need no site.
    this.layOut();
    void this.content.load();
  }

  /** The host changes the filter in place, categories come later, and another day or language may have begun since. */
  ngDoCheck(): void {
    // The filter keeps its identity when it changes, so its content is compared as text. `layOut`
    // stores the new text, which ends the work after one pass.
    if (this.seen !== this.describeState()) {
      this.layOut();
    }
  }

  refreshData(): Promise<void> {
    return this.content.refresh();
  }

  goToCurrentMonth(): void {
    void this.showMonth(this.today);
  }

  loadPrevious(): void {
    void this.showMonth(this.firstDay.subtract(1, 'month'));
  }

  loadNext(): void {
    void this.showMonth(this.firstDay.add(1, 'month'));
  }

  dayClicked(day: number): void {
    this.focusedDay = day;
    this.onDayClicked.emit({ day, month: this.month, year: this.year });
  }

  eventClicked({ id }: AddonCalendarEventRecord, click: Event): void {
    // Elements around the event would otherwise get the same click.
    click.stopPropagation();
    this.onEventClicked.emit(id);
  }

  /** The events that a day lists; the rest is a number. */
  linesOf({ filteredEvents }: AddonCalendarDayRecord): AddonCalendarEventRecord[] {
    // Four events are all listed. Of five only the first three are, which leaves the fourth line
    // for the number of the other two.
    return filteredEvents.length > MAX_LINES ? filteredEvents.slice(0, MAX_LINES - 1) : filteredEvents;
  }

  /** Steps by days and weeks, also into the next month. */
  protected async keyPressed(event: KeyboardEvent): Promise<void> {
    // Where text runs from right to left the next day lies on the left, so the horizontal arrows
    // swap. Up and down stay as they are.
    const forward = getComputedStyle(this.element).direction === 'rtl' ? -1 : 1;
    const steps: Record<string, number> = { ArrowRight: forward, ArrowLeft: -forward, ArrowDown: 7, ArrowUp: -7 };
    const step = steps[event.key];
    if (!step) {
      return;
    }
    // Arrow keys would scroll the page as well.
    event.preventDefault();
    // The sum carries over the end of a month: 7 days after 28 January is 4 February, and a day
    // before 1 March is the last of February.
    const day = this.firstDay.date(this.focusedDay).add(step, 'day');
    if (!day.isSame(this.firstDay, 'month')) {
      if (!this.canNavigate) {
        return;
      }
      await this.showMonth(day);
    }
    // `showMonth` puts the focus on today or the 1st, so the day that was reached is set after it.
    this.focusedDay = day.date();
    // The day may only now be drawn.
    setTimeout(() => this.element.querySelector<HTMLElement>(`[data-day="${this.focusedDay}"]`)?.focus());
  }

  private showMonth(day: dayjs.Dayjs): Promise<void> {
    this.year = day.year();
    this.month = day.month() + 1;
    // Needs the new year and month, which `isCurrentMonth` compares with today.
    this.focusedDay = this.isCurrentMonth ? this.today.date() : 1;
    // The days are there at once.
    this.period = undefined;
    this.layOut();

    return this.content.restart();
  }

  private layOut(): void {
    // Without a period there are no events, and the weeks come out with bare days.
    const { events = [], categories } = this.period ?? {};
    const { locale } = this.translate;
    this.seen = this.describeState();
    this.weekDays = dayNamesOf(locale, this.rule);
    this.weeks = weeksOf(
      this.year,
      this.month,
      this.helper.getFilteredEvents(events, this.filter, categories),
      locale,
      this.rule,
      this.today,
    );
  }

  private describeState(): string {
    // The events are not part of this: whoever replaces the period calls `layOut` as well.
    // Categories count only as there or not.
    return JSON.stringify([this.filter, !!this.period?.categories, this.today.format('L'), this.translate.locale]);
  }
}
