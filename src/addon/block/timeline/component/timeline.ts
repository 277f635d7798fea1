import { Component, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreBlockBaseComponent } from '@core/block/classes/base-component';
import { CoreCoursesComponentsModule } from '.@core/courses/components/components.module';
import { CoreCoursesHelperProvider } from '@core/courses/providers/helper';
import type { CoreCourseRecord } from '@core/courses/server';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonBlockTimelineEventsComponent, filterByRange } from '../components/events/events';
import { type AddonBlockTimelineEvents, AddonBlockTimelineProvider } from '../providers/timeline';

type Sort = 'sortbydates' | 'sortbycourses';
type Filter = 'all' | 'overdue' | 'next7days' | 'next30days' | 'next3months' | 'next6months';
type TimelineCourse = CoreCourseRecord & AddonBlockTimelineEvents;

/** Days from today on that a filter reaches. */
const DAYS_AHEAD: Partial<Record<Filter, number>> = { next7days: 7, next30days: 30, next3months: 90, next6months: 180 };
/** A filter that nothing matches must not fetch a whole year of events. */
const MAX_PAGES_AT_ONCE = 10;

/** What of the user's activities falls due, by date or by course. */
@Component({
  selector: 'addon-block-timeline',
  imports: [
    AddonBlockTimelineEventsComponent,
    CoreComponentsModule,
    CoreCoursesComponentsModule,
    CorePipesModule,
    FormsModule,
  ],
  templateUrl: 'timeline.html',
  styleUrl: 'timeline.scss',
})
export class AddonBlockTimelineComponent extends CoreBlockBaseComponent {
  sort: Sort = 'sortbydates';
  filter: Filter = 'next30days';
  dataFrom = 0;
  dataTo?: number;
  timeline: AddonBlockTimelineEvents & { loaded: boolean } = { events: [], canLoadMore: false, loaded: false };
  timelineCourses: { courses: TimelineCourse[]; loaded: boolean } = { courses: [], loaded: false };

  private readonly coursesHelper = inject(CoreCoursesHelperProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly provider = inject(AddonBlockTimelineProvider);

  constructor() {
    super();
    this.setRange();
  }

  switchSort(sort: Sort): void {
    this.sort = sort;
    void this.showView();
  }

  switchFilter(): void {
    this.setRange();
    void this.showView();
  }

  loadMoreTimeline(): Promise<void> {
    return this.loadMore(this.timeline);
  }

  loadMoreCourse(course: TimelineCourse): Promise<void> {
    return this.loadMore(course, course.id);
  }

  /** Whether the next page can hold something that the chosen range would show. */
  protected hasMore({ events, canLoadMore }: AddonBlockTimelineEvents): boolean {
    const last = events[events.length - 1];

    return canLoadMore && (!last || last.timesort < (this.dataTo ?? Infinity));
  }

  /** Loads the chosen view anew. What it has shown stays until then, and the other view is loaded when it is chosen. */
  protected override async fetchContent(preSets: CoreSiteWSPreSets): Promise<void> {
    if (this.sort === 'sortbydates') {
      const events = await this.provider.getEvents(undefined, undefined, preSets);
      await this.fill(events);
      this.timeline = { ...events, loaded: true };
      this.timelineCourses.loaded = false;
    } else {
      const courses = await this.coursesHelper.getUserCourses('inprogress', 'fullname', undefined, preSets);
      const events = await this.provider.getEventsByCourses(
        courses.map(({ id }) => id),
        preSets,
      );
      const withEvents = courses.map((course) =>
        Object.assign(course, events.get(course.id) ?? { events: [], canLoadMore: false }),
      );
      await Promise.all(withEvents.map((course) => this.fill(course, course.id)));
      this.timelineCourses = { courses: withEvents, loaded: true };
      this.timeline.loaded = false;
    }
  }

  protected override invalidateContent(): Promise<void> {
    return this.provider.invalidate();
  }

  private async showView(): Promise<void> {
    const isByDate = this.sort === 'sortbydates';
    if (!(isByDate ? this.timeline : this.timelineCourses).loaded) {
      return this.load(this.storedFirst);
    }
    try {
      await (isByDate
        ? this.fill(this.timeline)
        : Promise.all(this.timelineCourses.courses.map((course) => this.fill(course, course.id))));
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.block_timeline.errorloading', true);
    }
  }

  /** The events of a range may stand on a later page: an empty list is only shown when there are none. */
  private async fill(list: AddonBlockTimelineEvents, courseId?: number): Promise<void> {
    for (let page = 0; page < MAX_PAGES_AT_ONCE && this.hasMore(list); page++) {
      if (filterByRange(list.events, this.dataFrom, this.dataTo).length) {
        return;
      }
      await this.addPage(list, courseId);
    }
  }

  /** A list gets new events, or a new copy of its old ones after a failure: either ends its waiting. */
  private async loadMore(list: AddonBlockTimelineEvents, courseId?: number): Promise<void> {
    try {
      await this.addPage(list, courseId);
    } catch (error) {
      list.events = [...list.events];
      this.domUtils.showErrorModalDefault(error, 'addon.block_timeline.errorloading', true);
    }
  }

  private async addPage(list: AddonBlockTimelineEvents, courseId?: number): Promise<void> {
    const { events, canLoadMore } = await this.provider.getEvents(courseId, list.events[list.events.length - 1]);
    const known = new Set(list.events.map(({ id }) => id));
    list.events = [...list.events, ...events.filter(({ id }) => !known.has(id))];
    // A page without events is the last one, whatever the site says.
    list.canLoadMore = canLoadMore && events.length > 0;
  }

  private setRange(): void {
    const days = DAYS_AHEAD[this.filter];
    this.dataFrom = days ? startOfDay() : 0;
    this.dataTo = days ? startOfDay(days + 1) : this.filter === 'overdue' ? Math.floor(Date.now() / 1000) : undefined;
  }
}

/** In seconds, some days from today. */
export function startOfDay(days = 0): number {
  const day = new Date();
  day.setHours(0, 0, 0, 0);
  // The calendar's own step, since a day with a change of the clock has not 24 hours.
  day.setDate(day.getDate() + days);

  return day.getTime() / 1000;
}
