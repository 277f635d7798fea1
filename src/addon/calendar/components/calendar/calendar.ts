import { Component, type DoCheck, ElementRef, EventEmitter, Input, type OnInit, Output, inject } from '@angular/core';
import dayjs from 'dayjs';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCoursesProvider } from '@core/courses/providers/courses';
import type { CoreCourseCategoryRecord } from '@core/courses/server';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreTranslateProvider } from '@providers/translate';

import { type AddonCalendarEventRecord, type AddonCalendarFilterRecord, newFilter } from '../../classes/events';
import {
  type AddonCalendarDayRecord,
  type AddonCalendarWeekRecord,
  dayNamesOf,
  filtered,
  weekRuleOf,
  weeksOf,
} from '../../classes/month';
import { AddonCalendarProvider } from '../../providers/calendar';
import { AddonCalendarHelperProvider } from '../../providers/helper';

interface MonthContent {
  events: AddonCalendarEventRecord[];
  categories: Record<number, CoreCourseCategoryRecord>;
}

/** How many events a day lists where there is room. One more would take the line that says how many there are. */
const MAX_LINES = 4;

/** A month of the calendar. */
@Component({
  selector: 'addon-calendar-calendar',
  imports: [CoreComponentsModule, CorePipesModule],
  templateUrl: 'calendar.html',
  styleUrl: 'calendar.scss',
})
export class AddonCalendarCalendarComponent implements OnInit, DoCheck {
  @Input() startYear?: number;
  /** Counts from 1. */
  @Input() startMonth?: number;
  @Input() filter: AddonCalendarFilterRecord = newFilter();
  @Input() canNavigate = true;
  @Input() displayNavButtons = true;

  @Output() readonly onDayClicked = new EventEmitter<{ day: number; month: number; year: number }>();
  @Output() readonly onEventClicked = new EventEmitter<number>();

  private readonly calendar = inject(AddonCalendarProvider);
  private readonly courses = inject(CoreCoursesProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly helper = inject(AddonCalendarHelperProvider);
  private readonly locale = inject(CoreTranslateProvider).locale;
  private readonly rule = weekRuleOf(this.locale);

  readonly content = new CoreLoader<MonthContent>({
    fetch: async ({ siteId, preSets }) => {
      const { year, month } = this;
      const [events, categories] = await Promise.all([
        this.calendar.getMonthEvents(year, month, siteId, preSets),
        this.courses.getCategories(0, true, siteId, preSets).catch(() => []),
      ]);

      return { events, categories: Object.fromEntries(categories.map((category) => [category.id, category])) };
    },
    invalidate: (siteId) => this.calendar.invalidateEvents(siteId),
    show: ({ events }) => {
      this.weeks = weeksOf(this.year, this.month, events, this.locale, this.rule);
      this.applyFilter();
    },
    reloadOn: [CoreOfflineQueue.CHANGED, CoreOfflineQueue.SYNCED],
    errorMessage: 'addon.calendar.errorloadevents',
  });

  readonly weekDays = dayNamesOf(this.locale, this.rule);
  weeks: AddonCalendarWeekRecord[] = [];
  year = dayjs().year();
  month = dayjs().month() + 1;
  /** The day that the keyboard is on. */
  focusedDay = dayjs().date();
  private appliedFilter = '';

  get periodName(): string {
    return new Intl.DateTimeFormat(this.locale, { month: 'long', year: 'numeric' }).format(this.firstDay.toDate());
  }

  get isCurrentMonth(): boolean {
    return this.firstDay.isSame(dayjs(), 'month');
  }

  get isPastMonth(): boolean {
    return this.firstDay.isBefore(dayjs(), 'month');
  }

  private get firstDay(): dayjs.Dayjs {
    return dayjs(new Date(this.year, this.month - 1, 1));
  }

  ngOnInit(): void {
    if (this.startYear && this.startMonth) {
      this.year = this.startYear;
      this.month = this.startMonth;
      this.focusedDay = this.isCurrentMonth ? this.focusedDay : 1;
    }
    void this.content.load();
  }

  /** The host changes the filter in place. */
  ngDoCheck(): void {
    if (this.appliedFilter && this.appliedFilter !== JSON.stringify(this.filter)) {
      this.applyFilter();
    }
  }

  refreshData(): Promise<void> {
    return this.content.refresh();
  }

  goToCurrentMonth(): void {
    this.showMonth(dayjs());
  }

  loadPrevious(): void {
    this.showMonth(this.firstDay.subtract(1, 'month'));
  }

  loadNext(): void {
    this.showMonth(this.firstDay.add(1, 'month'));
  }

  dayClicked(day: number): void {
    this.focusedDay = day;
    this.onDayClicked.emit({ day, month: this.month, year: this.year });
  }

  eventClicked({ id }: AddonCalendarEventRecord, click: Event): void {
    click.stopPropagation();
    this.onEventClicked.emit(id);
  }

  /** The events that a day lists; the rest is a number. */
  linesOf({ filteredEvents }: AddonCalendarDayRecord): AddonCalendarEventRecord[] {
    return filteredEvents.length > MAX_LINES ? filteredEvents.slice(0, MAX_LINES - 1) : filteredEvents;
  }

  /** Steps by days and weeks, also into the next month. */
  protected async keyPressed(event: KeyboardEvent): Promise<void> {
    const forward = getComputedStyle(this.element).direction === 'rtl' ? -1 : 1;
    const steps: Record<string, number> = { ArrowRight: forward, ArrowLeft: -forward, ArrowDown: 7, ArrowUp: -7 };
    const step = steps[event.key];
    if (!step) {
      return;
    }
    event.preventDefault();
    const day = this.firstDay.date(this.focusedDay).add(step, 'day');
    if (!day.isSame(this.firstDay, 'month')) {
      if (!this.canNavigate) {
        return;
      }
      await this.showMonth(day);
    }
    this.focusedDay = day.date();
    // The day may only now be drawn.
    setTimeout(() => this.element.querySelector<HTMLElement>(`[data-day="${this.focusedDay}"]`)?.focus());
  }

  private showMonth(day: dayjs.Dayjs): Promise<void> {
    this.year = day.year();
    this.month = day.month() + 1;
    this.focusedDay = this.isCurrentMonth ? dayjs().date() : 1;

    return this.content.restart();
  }

  private applyFilter(): void {
    this.appliedFilter = JSON.stringify(this.filter);
    for (const day of this.weeks.flatMap(({ days }) => days)) {
      Object.assign(
        day,
        filtered(this.helper.getFilteredEvents(day.events, this.filter, this.content.value?.categories)),
      );
    }
  }
}
