/*
 * Loads the user's courses, puts the starred ones first and splits them into a visible and a
 * hidden list, both narrowed by the filter text. The loader `content` holds the one full list. The
 * method update derives the two shown lists from it and has to run after each change of the list
 * or of the filter. When a course changes elsewhere, the change is taken into the loaded list
 * where possible; otherwise the list is loaded again.
 */
import { Component, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { afterSending } from '@providers/offline/after-sending';
import { CoreSitesProvider } from '@providers/sites';

import { CoreCoursesHelperProvider, newPrefetchData } from '../../providers/helper';
import type { CoreCourseRecord } from '../../server';
import { CoreCoursesFilterComponent } from '../filter/filter';
import { CoreCoursesGridComponent } from '../grid/grid';

/** The user's courses as cards. The page around it builds its menu from the members. */
@Component({
  selector: 'core-courses-my-courses',
  imports: [CoreComponentsModule, CoreCoursesFilterComponent, CoreCoursesGridComponent, CorePipesModule],
  templateUrl: 'my-courses.html',
  styleUrl: 'my-courses.scss',
})
export class CoreCoursesMyCoursesComponent implements OnInit, OnDestroy {
  /**
   * Undefined as long as the template shows no filter.
   */
  @ViewChild(CoreCoursesFilterComponent) searchbar?: CoreCoursesFilterComponent;

  /** Those in the grid: without the ones that the user has hidden. */
  filteredCourses: CoreCourseRecord[] = [];
  hiddenCourses: CoreCourseRecord[] = [];
  filter = '';
  showFilter = false;
  showHidden = false;
  searchEnabled = false;
  downloadAllCoursesEnabled = false;
  readonly prefetchCoursesData = newPrefetchData();

  private readonly coursesProvider = inject(CoreCoursesProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly helper = inject(CoreCoursesHelperProvider);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();

  readonly content = new CoreLoader<CoreCourseRecord[]>({
    fetch: async ({ siteId, preSets }) => {
      const courses = this.helper.sortCourses(await this.coursesProvider.getUserCourses(siteId, preSets), 'fullname');

      // Both filters keep the order by name, so with A and C starred, the sorted A, B, C becomes
      // A, C, B.
      return [
        ...courses.filter(({ isfavourite }) => isfavourite),
        ...courses.filter(({ isfavourite }) => !isfavourite),
      ];
    },
    invalidate: (siteId) => this.coursesProvider.invalidateUserCourses(siteId),
    onShown: () => this.update(),
    isEmpty: (courses) => !courses.length,
    errorMessage: 'core.courses.errorloadcourses',
  });

  /**
   * Stands below siteId, which has to be set before these lines read it: fields are filled in
   * order from the top.
   */
  private readonly observers = [
    this.events.on(CoreEventsProvider.SITE_UPDATED, () => this.readSite(), this.siteId),
    this.events.on(
      CoreCoursesProvider.EVENT_MY_COURSES_UPDATED,
      ({ course }) => this.courseUpdated(course),
      this.siteId,
    ),
  ];

  constructor() {
    afterSending(this.siteId, () => this.content.reload(true));
  }

  /** All of the user's courses. */
  get courses(): CoreCourseRecord[] | undefined {
    return this.content.value;
  }

  ngOnInit(): void {
    this.readSite();
    void this.content.load();
  }

  ngOnDestroy(): void {
    this.observers.forEach((observer) => observer.off());
  }

  /**
   * Both opening and closing start from an empty text, so a closed filter leaves no courses out.
   */
  switchFilter(): void {
    this.showFilter = !this.showFilter;
    this.filter = '';
    this.update();
  }

  /** For when the menu has closed that the filter was opened from: until then it holds the focus. */
  focusFilter(): void {
    // The search bar is looked up when the timer fires, and without one nothing happens.
    setTimeout(() => this.searchbar?.focus());
  }

  /** @param event Of the search bar; without it the filter is closed. */
  filterChanged(event?: Event): void {
    if (event) {
      this.filter = (event.target as HTMLInputElement).value ?? '';
      this.update();
    } else if (this.showFilter) {
      // The check keeps a close request from opening a filter that is already closed.
      this.switchFilter();
    }
  }

  prefetchCourses(): Promise<void> {
    return this.helper.prefetchCourses(this.courses ?? [], this.prefetchCoursesData);
  }

  private courseUpdated(course: CoreCourseRecord): void {
    // While nothing is loaded, takeOver gets an empty list. Its answer decides between showing the
    // list in memory again and a new load.
    if (this.helper.takeOver(course, this.courses ?? [])) {
      this.content.changeAnswer(() => this.update());
    } else {
      void this.content.reload();
    }
  }

  private update(): void {
    const found = this.helper.filterByText(this.courses ?? [], this.filter);
    // A course without a `hidden` value counts as visible. The two lists share no course and
    // together hold all that the filter found.
    this.filteredCourses = found.filter(({ hidden }) => !hidden);
    this.hiddenCourses = found.filter(({ hidden }) => hidden);
  }

  private readSite(): void {
    this.searchEnabled = !this.coursesProvider.isSearchCoursesDisabledInSite();
    this.downloadAllCoursesEnabled = !this.coursesProvider.isDownloadCoursesDisabledInSite();
  }
}
