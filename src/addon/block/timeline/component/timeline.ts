import { Component, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { CoreComponentsModule } from '@components/components.module';
import { CoreBlockBaseComponent } from '@core/block/classes/base-component';
import { CoreCoursesComponentsModule } from '@core/courses/components/components.module';
import { CoreCoursesHelperProvider } from '@core/courses/providers/helper';
import type { CoreCourseRecord } from '@core/courses/server';
import { CorePipesModule } from '@pipes/pipes.module';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonBlockTimelineEventsComponent, filterByRange } from '../components/events/events';
import { type AddonBlockTimelinePage, AddonBlockTimelineProvider, startOfDay } from '../providers/timeline';
import type { AddonBlockTimelineEventRecord } from '../server';

type Sort = 'sortbydates' | 'sortbycourses';
type Filter = 'all' | 'overdue' | 'next7days' | 'next30days' | 'next3months' | 'next6months';
type TimelineCourse = CoreCourseRecord & { events: AddonBlockTimelineEventRecord[]; canLoadMore: boolean };

/** Days from today on that a filter reaches. */
const DAYS_AHEAD: Partial<Record<Filter, number>> = { next7days: 7, next30days: 30, next3months: 90, next6months: 180 };
/** A filter that nothing matches must not fetch a whole year of events. */
const MAX_PAGES_AT_ONCE = 10;

/** What of the user's activities falls due, by date or by course. */
@Component({
  selector: 'addon-block-timeline',
  imports: [AddonBlockTimelineEventsComponent, CoreComponentsModule, CoreCoursesComponentsModule, CorePipesModule, FormsModule],
  templateUrl: 'timeline.html',
})
export class AddonBlockTimelineComponent extends CoreBlockBaseComponent {
  sort: Sort = 'sortbydates';
  filter: Filter = 'next30days';
  dataFrom = 0;
  dataTo?: number;
  timeline = { events: [] as AddonBlockTimelineEventRecord[], canLoadMore: false, loaded: false };
  timelineCourses = { courses: [] as TimelineCourse[], loaded: false };

  private readonly coursesHelper = inject(CoreCoursesHelperProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly provider = inject(AddonBlockTimelineProvider);

  constructor() {
    super();
    this.setRange();
  }

  switchSort(sort: Sort): void {
    this.sort = sort;
    void this.loadView();
  }

  switchFilter(): void {
    this.setRange();
    void this.loadView();
  }

  async loadMoreTimeline(): Promise<void> {
    await this.loadMore(this.timeline);
    this.timeline = { ...this.timeline };
  }

  async loadMoreCourse(course: TimelineCourse): Promise<void> {
    await this.loadMore(course, course.id);
  }

  protected override async fetchContent(): Promise<void> {
    this.timeline = { events: [], canLoadMore: true, loaded: false };
    this.timelineCourses = { courses: [], loaded: false };
    await this.loadView(true);
  }

  protected override invalidateContent(): Promise<void> {
    return this.provider.invalidate();
  }

  /** Loads what the chosen view lacks for the chosen range. */
  private async loadView(rethrow = false): Promise<void> {
    try {
      if (this.sort === 'sortbydates') {
        await this.fill(this.timeline);
        this.timeline = { ...this.timeline, loaded: true };
      } else {
        if (!this.timelineCourses.loaded) {
          const courses = await this.coursesHelper.getUserCourses('inprogress');
          this.timelineCourses.courses = courses.map((course) => ({ ...course, events: [], canLoadMore: true }));
        }
        await Promise.all(this.timelineCourses.courses.map((course) => this.fill(course, course.id)));
        this.timelineCourses.loaded = true;
      }
    } catch (error) {
      this.timeline.loaded = this.timelineCourses.loaded = true;
      if (rethrow) {
        throw error;
      }
      this.domUtils.showErrorModalDefault(error, 'core.networkerrormsg', true);
    }
  }

  /** The events of a range may stand on a later page: an empty list is only shown when there are none. */
  private async fill(list: { events: AddonBlockTimelineEventRecord[]; canLoadMore: boolean }, courseId?: number): Promise<void> {
    for (let page = 0; page < MAX_PAGES_AT_ONCE && list.canLoadMore; page++) {
      const last = list.events[list.events.length - 1];
      if (filterByRange(list.events, this.dataFrom, this.dataTo).length || (last && last.timesort >= (this.dataTo ?? Infinity))) {
        return;
      }
      append(list, await this.provider.getEvents(courseId, last));
    }
  }

  /** A list gets new events, or a new copy of its old ones after a failure: either ends its waiting. */
  private async loadMore(list: { events: AddonBlockTimelineEventRecord[]; canLoadMore: boolean }, courseId?: number): Promise<void> {
    try {
      append(list, await this.provider.getEvents(courseId, list.events[list.events.length - 1]));
    } catch (error) {
      list.events = [...list.events];
      this.domUtils.showErrorModalDefault(error, 'core.networkerrormsg', true);
    }
  }

  private setRange(): void {
    const days = DAYS_AHEAD[this.filter];
    this.dataFrom = days ? startOfDay() : 0;
    this.dataTo = days ? startOfDay(days + 1) : this.filter === 'overdue' ? Math.floor(Date.now() / 1000) : undefined;
  }
}

function append(list: { events: AddonBlockTimelineEventRecord[]; canLoadMore: boolean }, page: AddonBlockTimelinePage): void {
  const known = new Set(list.events.map(({ id }) => id));
  list.events = [...list.events, ...page.events.filter(({ id }) => !known.has(id))];
  list.canLoadMore = page.canLoadMore && page.events.length > 0;
}
