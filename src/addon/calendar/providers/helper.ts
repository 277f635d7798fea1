import { Injectable, inject } from '@angular/core';

import type { CoreCourseCategoryRecord } from '@core/courses/server';

import type { AddonCalendarFilterRecord } from '../classes/events';
import type { AddonCalendarServerEvent } from '../server';
import { AddonCalendarProvider } from './calendar';

/** What several screens do with events. */
@Injectable({ providedIn: 'root' })
export class AddonCalendarHelperProvider {
  private readonly calendar = inject(AddonCalendarProvider);

  /**
   * The events that a filter lets through, in their order. What belongs to no course passes with every course.
   *
   * @param categories The site's categories by id. Without them events of all categories pass.
   */
  getFilteredEvents<T extends AddonCalendarServerEvent & { formattedType?: string }>(
    events: T[],
    filter: AddonCalendarFilterRecord,
    categories: Record<number, CoreCourseCategoryRecord> = {},
  ): T[] {
    const courseId = Number(filter.courseId) || 0;
    const known = Object.keys(categories).length > 0;

    return events.filter(
      ({ eventtype, formattedType = eventtype, courseid, categoryid }) =>
        // Types that the filter doesn't know are shown.
        filter[eventtype] !== false &&
        filter[formattedType] !== false &&
        (!courseId || !courseid || Number(courseid) === courseId) &&
        (!categoryid || !known || categoryid in categories),
    );
  }

  /** @param month Counts from 1. */
  getMonthId(year: number, month: number): string {
    return `${year}#${month}`;
  }

  /** The event and those of its series may have stood on any day before, so all of them are read again. */
  refreshAfterChangeEvent(_event: AddonCalendarServerEvent, _repetitions: number, siteId?: string): Promise<void> {
    return this.calendar.invalidateEvents(siteId);
  }

  /** Whether a form holds other values than at first. */
  hasEventDataChanged(current: object, initial?: object): boolean {
    return (
      !!initial &&
      [...new Set([...Object.keys(current), ...Object.keys(initial)])].some(
        (name) => JSON.stringify((current as any)[name] ?? null) !== JSON.stringify((initial as any)[name] ?? null),
      )
    );
  }
}
