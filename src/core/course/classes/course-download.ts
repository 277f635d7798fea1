import { inject } from '@angular/core';

import { CoreCourseProvider } from '../providers/course';
import { CoreCourseHelperProvider } from '../providers/helper';
import { CoreConstants } from '@core/constants';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import type { CoreCourseRecord } from '@core/courses/server';

/** The state of a course's download, as its controls show it. */
export interface CoreCoursePrefetchData {
  /** "spinner" while the state is being worked out or a download runs. */
  prefetchCourseIcon: string;
  /** A translation key. */
  title: string;
  downloadSucceeded: boolean;
}

/** Updates the download controls of one course. Call `destroy` when they are no longer shown. */
export class CoreCourseDownload {
  readonly data: CoreCoursePrefetchData = {
    prefetchCourseIcon: 'spinner',
    title: 'core.course.downloadcourse',
    downloadSucceeded: false,
  };
  isDownloading = false;
  /** The size is being found out, which may take long, or the user is being asked. */
  isPreparing = false;

  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  private readonly course = inject(CoreCourseProvider);
  private readonly courseHelper = inject(CoreCourseHelperProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly observer = inject(CoreEventsProvider).on(
    CoreEventsProvider.COURSE_STATUS_CHANGED,
    ({ courseId, status }) => {
      if (courseId === this.courseId || courseId === CoreCourseProvider.ALL_COURSES_CLEARED) {
        this.update(status);
      }
    },
    this.siteId,
  );
  private courseId = 0;
  private destroyed = false;

  /** The progress in activities; nothing while the course isn't being downloaded. */
  get progress() {
    return this.courseHelper.getCourseProgress(this.courseId, this.siteId);
  }

  /** Shows the status of a course, now and whenever it changes. */
  async showStatusOf(courseId: number): Promise<void> {
    this.courseId = courseId;
    const status = await this.course.getCourseStatus(courseId, this.siteId).catch(() => CoreConstants.NOT_DOWNLOADED);

    if (courseId === this.courseId) {
      this.update(status);
    }
  }

  async start(course: CoreCourseRecord): Promise<void> {
    if (this.data.prefetchCourseIcon === 'spinner') {
      return;
    }
    this.prepare();
    try {
      await this.courseHelper.confirmAndPrefetchCourse(course, undefined, true, this.siteId);
    } catch (error) {
      if (!this.destroyed) {
        this.domUtils.showErrorModalDefault(error, 'core.courses.errordownload', true);
      }
    } finally {
      await this.showStatusOf(this.courseId);
    }
  }

  /** Shows that the download is being prepared, until `showStatusOf` is called. */
  prepare(): void {
    this.isPreparing = true;
    this.data.prefetchCourseIcon = 'spinner';
  }

  update(status: string): void {
    this.isPreparing = false;
    const { icon, title } = this.courseHelper.getCourseStatusIconAndTitleFromStatus(status);
    this.isDownloading = status === CoreConstants.DOWNLOADING;
    this.data.prefetchCourseIcon = icon;
    this.data.title = title;

    // While a course is downloaded again, the copy that is there can still be used.
    if (!this.isDownloading) {
      this.data.downloadSucceeded = status === CoreConstants.DOWNLOADED;
    }
  }

  destroy(): void {
    this.destroyed = true;
    this.observer.off();
  }
}
