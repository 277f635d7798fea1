import { Directive, type OnDestroy, inject } from '@angular/core';

import { CoreCoursesProvider } from '@core/courses/providers/courses';
import { CoreCoursesHelperProvider } from '@core/courses/providers/helper';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreBlockBaseComponent } from './base-component';

/** The state of the control that downloads all courses of a list. */
export interface CoreBlockPrefetchData {
  /** An icon's name; "spinner" while a download runs. */
  icon: string;
  /** How far a download has come, as in "2 / 5". */
  badge: string;
}

/** What the blocks that list the user's courses share: their data, and the download of a whole list. */
@Directive()
export abstract class CoreBlockCoursesBaseComponent extends CoreBlockBaseComponent implements OnDestroy {
  downloadCourseEnabled = false;
  downloadCoursesEnabled = false;

  protected readonly courses$ = inject(CoreCoursesProvider);
  protected readonly coursesHelper = inject(CoreCoursesHelperProvider);
  protected readonly domUtils = inject(CoreDomUtilsProvider);
  protected readonly events = inject(CoreEventsProvider);
  protected readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();

  private readonly observers = [
    this.events.on(CoreCoursesProvider.EVENT_MY_COURSES_UPDATED, () => void this.load(), this.siteId),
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

  protected override invalidateContent(): Promise<void> {
    return this.courses$.invalidateUserCourses();
  }

  /** Downloads the courses, showing in `state` how far it has come. */
  protected async prefetch(courses: CoreCourseRecord[], state: CoreBlockPrefetchData): Promise<void> {
    if (state.icon === 'spinner') {
      return;
    }
    const { icon } = state;
    state.icon = 'spinner';

    try {
      await this.coursesHelper.prefetchCourses(courses, (done, total) => (state.badge = `${done} / ${total}`));
      state.icon = 'refresh';
    } catch (error) {
      state.icon = icon;
      this.domUtils.showErrorModal(error);
    } finally {
      state.badge = '';
    }
  }

  private readSiteFlags(): void {
    this.downloadCourseEnabled = !this.courses$.isDownloadCourseDisabledInSite();
    this.downloadCoursesEnabled = !this.courses$.isDownloadCoursesDisabledInSite();
  }
}

export function newPrefetchData(): CoreBlockPrefetchData {
  return { icon: 'cloud-download', badge: '' };
}
