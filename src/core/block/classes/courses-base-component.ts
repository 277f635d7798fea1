/*
 * Loads the user's courses through one loader and keeps them current until the component is
 * destroyed. The loader's `onShown` leads to `showCourses`, where a subclass picks its part out of
 * `userCourses`. Events of the same site then change the held answer or have it loaded again, and
 * so does work that has been sent.
 */
import { Directive, type OnDestroy, inject } from '@angular/core';

import { CoreCoursesHelperProvider } from '@core/courses/providers/helper';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { afterSending } from '@providers/offline/after-sending';
import { CoreSitesProvider } from '@providers/sites';

import { CoreBlockBaseComponent } from './base-component';

/** What the blocks that list the user's courses share. */
@Directive()
export abstract class CoreBlockCoursesBaseComponent extends CoreBlockBaseComponent implements OnDestroy {
  downloadCourseEnabled = false;
  downloadCoursesEnabled = false;

  protected readonly coursesHelper = inject(CoreCoursesHelperProvider);
  /**
   * Must stand above `observers`: field initializers run in order, and the subscriptions pass this
   * on.
   */
  protected readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  protected readonly coursesProvider = inject(CoreCoursesProvider);
  override readonly content = new CoreLoader<CoreCourseRecord[]>({
    fetch: ({ siteId, preSets }) => this.coursesProvider.getUserCourses(siteId, preSets),
    invalidate: (siteId) => this.coursesProvider.invalidateUserCourses(siteId),
    onShown: () => this.showCourses(),
    errorMessage: 'core.courses.errorloadcourses',
  });

  private readonly events = inject(CoreEventsProvider);
  private readonly observers = [
    this.events.on(
      CoreCoursesProvider.EVENT_MY_COURSES_UPDATED,
      ({ course }) => this.courseUpdated(course),
      this.siteId,
    ),
    this.events.on(CoreEventsProvider.SITE_UPDATED, () => this.readSiteFlags(), this.siteId),
  ];

  constructor() {
    super();
    afterSending(this.siteId, () => this.content.reload(true));
  }

  /** All of the user's courses. */
  protected get userCourses(): CoreCourseRecord[] {
    // Empty as long as there is no answer, so `showCourses` can't tell that from a user without
    // courses.
    return this.content.value ?? [];
  }

  override ngOnInit(): void {
    // Comes before the load, so that the download flags are set by the time courses are shown.
    this.readSiteFlags();
    super.ngOnInit();
  }

  ngOnDestroy(): void {
    this.observers.forEach((observer) => observer.off());
  }

  /** Takes from the user's courses what the block shows. */
  protected abstract showCourses(): void;

  private courseUpdated(course: CoreCourseRecord): void {
    // When the helper can take the course into the held list, no request is needed; `showCourses`
    // still runs, as the change may move the course in or out of what the block selects. Otherwise
    // the list is loaded again.
    if (this.coursesHelper.takeOver(course, this.userCourses)) {
      this.content.changeAnswer(() => this.showCourses());
    } else {
      void this.content.reload();
    }
  }

  private readSiteFlags(): void {
    this.downloadCourseEnabled = !this.coursesProvider.isDownloadCourseDisabledInSite();
    this.downloadCoursesEnabled = !this.coursesProvider.isDownloadCoursesDisabledInSite();
  }
}
