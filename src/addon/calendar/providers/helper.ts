import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import type { CoreCourseCategoryRecord } from '@core/courses/server';
import { CoreCoursesProvider } from '@providers/courses';
import type { CoreOwnWorkAccess } from '@providers/loader/loader';

import type { AddonCalendarEventRecord, AddonCalendarFilterRecord } from '../classes/events';
import { type AddonCalendarEvents, type AddonCalendarMonths, AddonCalendarProvider } from './calendar';
import { AddonCalendarOfflineProvider } from './offline';

type Categories = Record<number, CoreCourseCategoryRecord>;

/** The events between two times, with what it takes to filter and write them. */
export interface AddonCalendarPeriod extends AddonCalendarEvents {
  /** By their ids, once they are here: only the filter by course asks for them, and nobody waits for that. */
  categories?: Categories;
  /** Name of the format of their times. */
  timeFormat: string;
}

/** What the site says of it. */
export interface AddonCalendarPeriodAnswer extends AddonCalendarMonths {
  timeFormat: string;
  categories?: Promise<Categories | undefined>;
}

/** What several screens do with events. */
@Injectable({ providedIn: 'root' })
export class AddonCalendarHelperProvider {
  private readonly calendar = inject(AddonCalendarProvider);
  private readonly offline = inject(AddonCalendarOfflineProvider);
  private readonly courses = inject(CoreCoursesProvider);

  /** For the loaders of all screens with events. */
  async readPeriod(
    from: number,
    to: number,
    siteId: string,
    preSets: CoreSiteWSPreSets,
  ): Promise<AddonCalendarPeriodAnswer> {
    const [months, timeFormat] = await Promise.all([
      this.calendar.readMonths(from, to, siteId, preSets),
      this.calendar.getTimeFormat(siteId, preSets),
    ]);
    const hasCategories = months.events.some(({ categoryid }) => categoryid);

    return {
      ...months,
      timeFormat,
      categories: hasCategories
        ? this.courses.getCategories(0, true, siteId, preSets).then(
            (categories) => Object.fromEntries(categories.map((one) => [one.id, one])),
            () => undefined,
          )
        : undefined,
    };
  }

  /** @param withUnsent See `joinEvents`. */
  async addOwnEvents(
    { timeFormat, categories, ...months }: AddonCalendarPeriodAnswer,
    { siteId, getItems }: CoreOwnWorkAccess,
    withUnsent = false,
  ): Promise<AddonCalendarPeriod> {
    const events = await this.calendar.joinEvents(months, await getItems(this.offline), siteId, withUnsent);
    const period: AddonCalendarPeriod = { ...events, timeFormat };
    void categories?.then((known) => (period.categories = known));

    return period;
  }

  /**
   * The events that a filter lets through, in their order. Those of other courses, and of categories that the chosen
   * course doesn't stand in, don't pass.
   *
   * @param categories The site's categories by id. Without them events of all categories pass.
   */
  getFilteredEvents(
    events: AddonCalendarEventRecord[],
    filter: AddonCalendarFilterRecord,
    categories: Categories = {},
  ): AddonCalendarEventRecord[] {
    const courseId = Number(filter.courseId) || 0;
    const around = this.getCategoriesAround(Number(filter.categoryId), categories);

    return events.filter(
      ({ eventtype, formattedType, courseid, categoryid }) =>
        // Types that the filter doesn't know are shown.
        filter[eventtype] !== false &&
        filter[formattedType] !== false &&
        (!courseId || !courseid || Number(courseid) === courseId) &&
        (!courseId || !categoryid || !around.length || around.includes(Number(categoryid))),
    );
  }

  /** A category and all above it. */
  private getCategoriesAround(categoryId: number, categories: Categories): number[] {
    const around: number[] = [];
    for (let id = categoryId; categories[id] && !around.includes(id); id = categories[id].parent ?? 0) {
      around.push(id);
    }

    return around;
  }
}
