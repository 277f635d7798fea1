import { Directive, type OnDestroy, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreCoursesProvider } from '@core/courses/providers/courses';
import { CoreCoursesHelperProvider } from '@core/courses/providers/helper';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';

import { CoreBlockBaseComponent } from './base-component';

/** What the blocks that list the user's courses share. */
@Directive()
export abstract class CoreBlockCoursesBaseComponent extends CoreBlockBaseComponent implements OnDestroy {
  downloadCourseEnabled = false;
  downloadCoursesEnabled = false;

  protected readonly coursesHelper = inject(CoreCoursesHelperProvider);
  protected readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  /** All of the user's courses. */
  protected userCourses: CoreCourseRecord[] = [];

  private readonly coursesProvider = inject(CoreCoursesProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly observers = [
    this.events.on(
      CoreCoursesProvider.EVENT_MY_COURSES_UPDATED,
      ({ course }) => this.courseUpdated(course),
      this.siteId,
    ),
    this.events.on(CoreCoursesProvider.EVENT_MY_COURSES_CHANGED, () => void this.load(), this.siteId),
    this.events.on(CoreEventsProvider.SITE_UPDATED, () => this.readSiteFlags(), this.siteId),
  ];

  override ngOnInit(): void {
    this.readSiteFlags();
    super.ngOnInit();
  }

  ngOnDestroy(): void {
    this.observers.forEach((observer) => observer.off());
  }

  /** Takes from the user's courses what the block shows. */
  protected abstract showCourses(): void;

  protected override async fetchContent(preSets: CoreSiteWSPreSets): Promise<void> {
    this.userCourses = await this.getCourses(preSets);
    this.showCourses();
  }

  protected getCourses(preSets: CoreSiteWSPreSets): Promise<CoreCourseRecord[]> {
    return this.coursesProvider.getUserCourses(this.siteId, preSets);
  }

  protected override invalidateContent(): Promise<void> {
    return this.coursesProvider.invalidateUserCourses();
  }

  private courseUpdated(course: CoreCourseRecord): void {
    if (this.coursesHelper.takeOver(course, this.userCourses)) {
      this.showCourses();
    } else {
      void this.load();
    }
  }

  private readSiteFlags(): void {
    this.downloadCourseEnabled = !this.coursesProvider.isDownloadCourseDisabledInSite();
    this.downloadCoursesEnabled = !this.coursesProvider.isDownloadCoursesDisabledInSite();
  }
}
