import { Injectable, inject } from '@angular/core';

import { CoreNetworkError } from '@classes/errors';
import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonCourseCompletionStatusRecord } from '../server';

/** Knows how far users have come with their courses. */
@Injectable({ providedIn: 'root' })
export class AddonCourseCompletionProvider {
  private readonly courses = inject(CoreCoursesProvider);
  private readonly sites = inject(CoreSitesProvider);

  /** @param userId The current user when there is none. */
  async getCompletion(
    courseId: number,
    userId?: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonCourseCompletionStatusRecord> {
    const site = await this.sites.getSite(siteId);

    return site.read(
      'core_completion_get_course_status',
      { courseid: courseId, userid: userId || site.getUserId() },
      // The user has just completed an activity, and looks here what is left.
      { updateFrequency: 0, ...preSets },
    );
  }

  async invalidateCompletion(courseId: number, userId?: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.invalidate('core_completion_get_course_status', {
      courseid: courseId,
      userid: userId || site.getUserId(),
    });
  }

  /** The user says that the course is done for them, which nothing takes back. */
  async completeCourse(courseId: number, siteId?: string): Promise<AddonCourseCompletionStatusRecord> {
    const site = await this.sites.getSite(siteId);
    // The site may do it and nobody be here any more for its answer.
    await this.courses.invalidateUserCourses(site.getId());
    const status = await site
      .call('core_completion_complete_course', { courseid: courseId })
      .catch((error) => this.findLostAnswer(error, courseId, site.getId()));

    const params = { courseid: courseId, userid: site.getUserId() };
    await site.storeInWsCache('core_completion_get_course_status', params, status);
    await this.noticeCompletion(courseId, status, site.getId());

    return status;
  }

  /** Tells the lists of courses when the current user has completed one. */
  async noticeCompletion(
    courseId: number,
    { tracked, completed }: AddonCourseCompletionStatusRecord,
    siteId?: string,
  ): Promise<void> {
    if (tracked && completed) {
      // They read the site themselves when this fails.
      await this.courses.courseCompleted(courseId, siteId).catch(() => undefined);
    }
  }

  /** The connection may have dropped after the site had done it. */
  private async findLostAnswer(
    error: unknown,
    courseId: number,
    siteId: string,
  ): Promise<AddonCourseCompletionStatusRecord> {
    const preSets = { getFromCache: false, emergencyCache: false };
    const status =
      error instanceof CoreNetworkError
        ? await this.getCompletion(courseId, undefined, siteId, preSets).catch(() => undefined)
        : undefined;
    if (!status || status.canselfcomplete) {
      throw error;
    }

    return status;
  }
}
