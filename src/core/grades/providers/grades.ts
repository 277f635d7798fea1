/*
 * Reads and invalidates two server functions, one for the totals of all courses and one for the
 * table of a single course and user. Each method first gets the site, then leaves storing and
 * fetching to it, with the caller's presets passed along. Failures are not caught here and reach
 * the caller.
 */
import { Injectable, inject } from '@angular/core';

import type { ServerAnswer } from '@classes/server';
import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';

import type { CoreGradesServerTable } from '../server';

/** Reads the grades of a site's courses. */
@Injectable({ providedIn: 'root' })
export class CoreGradesProvider {
  private readonly sites = inject(CoreSitesProvider);

  /** The current user's courses, each with the grade for all of it. */
  async fetchCoursesGrades(
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<ServerAnswer<'core_grades_get_course_grades'>['grades']> {
    const site = await this.sites.getSite(siteId);
    const { grades } = await site.read('core_grades_get_course_grades', {}, preSets);

    return grades;
  }

  async invalidateCoursesGradesData(siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_grades_get_course_grades');
  }

  async fetchCourseGradesTable(
    courseId: number,
    userId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreGradesServerTable> {
    const site = await this.sites.getSite(siteId);

    return site.read('core_grades_get_table', { courseid: courseId, userid: userId }, preSets);
  }

  /**
   * Takes the same parameters as the read above, so only the table of this user in this course is
   * dropped.
   */
  async invalidateCourseGradesTable(courseId: number, userId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.invalidate('core_grades_get_table', { courseid: courseId, userid: userId });
  }
}
