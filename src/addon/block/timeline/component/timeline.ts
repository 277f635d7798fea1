import { Component, type DoCheck, type OnInit, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreBlockBaseComponent } from '@core/block/classes/base-component';
import { CoreCoursesComponentsModule } from '.@core/courses/components/components.module';
import { CoreCoursesHelperProvider } from '@core/courses/providers/helper';
import type { CoreCourseRecord } from '@core/courses/server';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreLoad, CoreLoader } from '@providers/loader/loader';
import { afterSending } from '@providers/offline/after-sending';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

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
export class AddonBlockTimelineComponent extends CoreBlockBaseComponent implements DoCheck, OnInit {
  sort: Sort = 'sortbydates';
  filter: Filter = 'next30days';
  dataFrom = 0;
  dataTo?: number;
  /** Those with something due in the range come first. */
  courses: TimelineCourse[] = [];

  /** Ids of those that came first when the site took something. They stay there, so that nobody loses the place. */
  private kept = new Set<number>();

  private readonly coursesHelper = inject(CoreCoursesHelperProvider);
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly provider = inject(AddonBlockTimelineProvider);

  readonly timeline: CoreLoader<AddonBlockTimelineEvents> = new CoreLoader({
    fetch: async ({ siteId, preSets }) =>
      this.fill(await this.provider.getEvents(undefined, undefined, siteId, preSets), undefined, this.timeline.value),
    invalidate: (siteId) => this.provider.invalidate(siteId),
    // What was handed in is no longer due.
    reloadOnReturn: true,
    errorMessage: 'addon.block_timeline.errorloading',
  });
  readonly timelineCourses = new CoreLoader<TimelineCourse[]>({
    fetch: (load) => this.getCourses(load),
    invalidate: (siteId) => this.provider.invalidate(siteId),
    onShown: () => this.orderCourses(),
    isEmpty: (courses) => !courses.length,
    reloadOnReturn: true,
    errorMessage: 'addon.block_timeline.errorloading',
  });

  /** The view on the screen. The other one is loaded when it is chosen. */
  override content: CoreLoader<any> = this.timeline;

  constructor() {
    super();
    afterSending(this.timeline.siteId, () => {
      this.kept = new Set(this.courses.filter(this.comesFirst).map(({ id }) => id));

      return this.content.reload(true);
    });
  }

  override get loaded(): boolean {
    return this.timeline.loaded || this.timelineCourses.loaded;
  }

  override ngOnInit(): void {
    this.setRange();
    super.ngOnInit();
  }

  /** The range follows the calendar, since the application may stay open for days. */
  ngDoCheck(): void {
    if (this.setRange() && this.content.value) {
      void this.showRange();
    }
  }

  switchSort(sort: Sort): void {
    this.sort = sort;
    this.content = sort === 'sortbydates' ? this.timeline : this.timelineCourses;
    this.kept.clear();
    void this.content.load();
  }

  switchFilter(): void {
    this.setRange();
    void this.showRange();
  }

  loadMoreTimeline(): Promise<void> {
    return this.loadMore(this.timeline.value!);
  }

  loadMoreCourse(course: TimelineCourse): Promise<void> {
    return this.loadMore(course, course.id);
  }

  /** Whether the next page can hold something that the chosen range would show. */
  protected hasMore({ events, canLoadMore }: AddonBlockTimelineEvents): boolean {
    const last = events[events.length - 1];

    return canLoadMore && (!last || last.timesort < (this.dataTo ?? Infinity));
  }

  private async getCourses({ siteId, preSets }: CoreLoad): Promise<TimelineCourse[]> {
    const courses = await this.coursesHelper.getUserCourses('inprogress', 'fullname', siteId, preSets);
    const events = await this.provider.getEventsByCourses(
      courses.map(({ id }) => id),
      siteId,
      preSets,
    );

    return Promise.all(
      courses.map((course) =>
        this.fill(
          Object.assign(course, events.get(course.id) ?? { events: [], canLoadMore: false }),
          course.id,
          this.timelineCourses.value?.find(({ id }) => id === course.id),
        ),
      ),
    );
  }

  private async showRange(): Promise<void> {
    try {
      await (this.sort === 'sortbydates'
        ? this.timeline.value && this.fill(this.timeline.value)
        : Promise.all((this.timelineCourses.value ?? []).map((course) => this.fill(course, course.id))));
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.block_timeline.errorloading', true);
    }
    this.kept.clear();
    this.orderCourses();
  }

  private orderCourses(): void {
    const courses = this.timelineCourses.value ?? [];
    const first = courses.filter(this.comesFirst);
    this.courses = [...first, ...courses.filter((course) => !first.includes(course))];
  }

  private readonly comesFirst = ({ id, events }: TimelineCourse): boolean =>
    this.kept.has(id) || filterByRange(events, this.dataFrom, this.dataTo).length > 0;

  /**
   * The events of a range may stand on a later page: an empty list is only shown when there are none.
   *
   * @param before What the list takes the place of. It stays as long as that, so that nobody loses the place.
   */
  private async fill<T extends AddonBlockTimelineEvents>(
    list: T,
    courseId?: number,
    before?: AddonBlockTimelineEvents,
  ): Promise<T> {
    const length = before?.events.length ?? 0;
    for (let page = 0; page < MAX_PAGES_AT_ONCE && this.hasMore(list); page++) {
      if (list.events.length >= length && filterByRange(list.events, this.dataFrom, this.dataTo).length) {
        break;
      }
      await this.addPage(list, courseId);
    }

    return list;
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
    const last = list.events[list.events.length - 1];
    const { events, canLoadMore } = await this.provider.getEvents(courseId, last, this.timeline.siteId);
    const known = new Set(list.events.map(({ id }) => id));
    list.events = [...list.events, ...events.filter(({ id }) => !known.has(id))];
    // A page without events is the last one, whatever the site says.
    list.canLoadMore = canLoadMore && events.length > 0;
  }

  /** Answers whether it begins on another day than before. */
  private setRange(): boolean {
    const { dataFrom } = this;
    const days = DAYS_AHEAD[this.filter];
    this.dataFrom = days ? startOfDay(0, this.time.now()) : 0;
    this.dataTo = days
      ? startOfDay(days + 1, this.time.now())
      : this.filter === 'overdue'
        ? Math.floor(this.time.now() / 60000) * 60
        : undefined;

    return dataFrom !== this.dataFrom;
  }
}

/** In seconds, some days from today. */
export function startOfDay(days: number, now: number): number {
  const day = new Date(now);
  day.setHours(0, 0, 0, 0);
  // The calendar's own step, since a day with a change of the clock has not 24 hours.
  day.setDate(day.getDate() + days);

  return day.getTime() / 1000;
}
