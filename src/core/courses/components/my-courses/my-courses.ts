import { Component, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreCoursesProvider } from '../../providers/courses';
import { CoreCoursesHelperProvider, newPrefetchData } from '../../providers/helper';
import type { CoreCourseRecord } from '../../server';
import { CoreCoursesFilterComponent } from '../filter/filter';
import { CoreCoursesGridComponent } from '../grid/grid';
import { CoreCoursesLoadErrorComponent } from '../load-error/load-error';

/** The user's courses as cards. The page around it builds its menu from the members. */
@Component({
  selector: 'core-courses-my-courses',
  imports: [
    CoreComponentsModule,
    CoreCoursesFilterComponent,
    CoreCoursesGridComponent,
    CoreCoursesLoadErrorComponent,
    CorePipesModule,
  ],
  templateUrl: 'my-courses.html',
  styleUrl: 'my-courses.scss',
  host: { '(window:online)': 'connected()' },
})
export class CoreCoursesMyCoursesComponent implements OnInit, OnDestroy {
  @ViewChild(CoreCoursesFilterComponent) searchbar?: CoreCoursesFilterComponent;

  /** All of the user's courses. */
  courses?: CoreCourseRecord[];
  /** Those in the grid: without the ones that the user has hidden. */
  filteredCourses: CoreCourseRecord[] = [];
  hiddenCourses: CoreCourseRecord[] = [];
  filter = '';
  showFilter = false;
  showHidden = false;
  coursesLoaded = false;
  /** The courses are not on the device, and the site could not be asked. */
  loadError?: unknown;
  searchEnabled = false;
  downloadAllCoursesEnabled = false;
  readonly prefetchCoursesData = newPrefetchData();

  private readonly coursesProvider = inject(CoreCoursesProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly helper = inject(CoreCoursesHelperProvider);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();

  private readonly observers = [
    this.events.on(CoreEventsProvider.SITE_UPDATED, () => this.readSite(), this.siteId),
    this.events.on(CoreCoursesProvider.EVENT_MY_COURSES_CHANGED, () => void this.reload(), this.siteId),
    this.events.on<{ course: CoreCourseRecord }>(
      CoreCoursesProvider.EVENT_MY_COURSES_UPDATED,
      ({ course }) => this.courseUpdated(course),
      this.siteId,
    ),
  ];
  private destroyed = false;

  async ngOnInit(): Promise<void> {
    this.readSite();
    await this.load();
  }

  ngOnDestroy(): void {
    this.destroyed = true;
    this.observers.forEach((observer) => observer.off());
  }

  async load(): Promise<void> {
    try {
      // What is stored shows at once, however slow the site is.
      this.show(
        await this.coursesProvider.getUserCourses(this.siteId, {
          acceptStale: true,
          onNewer: () => void this.reload(),
        }),
      );
      this.loadError = undefined;
    } catch (error) {
      this.loadError = error ?? true;
    }
    this.coursesLoaded = true;
  }

  /** What was shown without a connection may be old by now. */
  connected(): void {
    if (!this.loadError) {
      void this.reload();
    }
  }

  async refreshCourses(refresher?: { complete(): void }): Promise<void> {
    await this.coursesProvider.invalidateUserCourses(this.siteId).catch(() => undefined);
    try {
      this.show(await this.coursesProvider.getUserCourses(this.siteId));
      this.loadError = undefined;
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.courses.errorloadcourses', true);
    } finally {
      refresher?.complete();
    }
  }

  switchFilter(): void {
    this.showFilter = !this.showFilter;
    this.filter = '';
    this.update();
  }

  /** For when the menu has closed that the filter was opened from: until then it holds the focus. */
  focusFilter(): void {
    setTimeout(() => this.searchbar?.focus());
  }

  /** @param event Of the search bar; without it the filter is closed. */
  filterChanged(event?: Event): void {
    if (event) {
      this.filter = (event.target as HTMLInputElement).value ?? '';
      this.update();
    } else if (this.showFilter) {
      this.switchFilter();
    }
  }

  prefetchCourses(): Promise<void> {
    return this.helper.prefetchCourses(this.courses ?? [], this.prefetchCoursesData);
  }

  /** Shows the site's list as it is now. Without an answer, what is shown stays. */
  private async reload(): Promise<void> {
    const courses = await this.coursesProvider.getUserCourses(this.siteId).catch(() => undefined);
    if (courses && !this.destroyed) {
      this.show(courses);
    }
  }

  private show(courses: CoreCourseRecord[]): void {
    const sorted = this.helper.sortCourses(courses, 'fullname');
    this.courses = [
      ...sorted.filter(({ isfavourite }) => isfavourite),
      ...sorted.filter(({ isfavourite }) => !isfavourite),
    ];
    this.coursesLoaded = true;
    this.update();
  }

  private courseUpdated(course: CoreCourseRecord): void {
    if (this.helper.takeOver(course, this.courses ?? [])) {
      this.update();
    } else {
      void this.reload();
    }
  }

  private update(): void {
    const found = this.helper.filterByText(this.courses ?? [], this.filter);
    this.filteredCourses = found.filter(({ hidden }) => !hidden);
    this.hiddenCourses = found.filter(({ hidden }) => hidden);
  }

  private readSite(): void {
    this.searchEnabled = !this.coursesProvider.isSearchCoursesDisabledInSite();
    this.downloadAllCoursesEnabled = !this.coursesProvider.isDownloadCoursesDisabledInSite();
  }
}
