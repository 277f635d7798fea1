/*
 * Reads learning plans, the competencies of a course and single competencies from a site, and
 * invalidates what was read. Each method first gets the site for `siteId`, then passes the
 * function's name and parameters on to it. Most reads have an invalidating partner that must name
 * the same function, so a change to one usually needs a change to the other.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';

import type {
  AddonCompetencyCourseCompetenciesRecord,
  AddonCompetencyPlanDetailsRecord,
  AddonCompetencyPlanRecord,
  AddonCompetencySummaryRecord,
  AddonCompetencyUserCompetencySummaryRecord,
} from '../server';

/** A competency of a user: in a learning plan or, without one, in a course. */
export interface AddonCompetencyPlace {
  competencyId: number;
  /**
   * Goes before `courseId` when both are given.
   */
  planId?: number;
  courseId?: number;
  /** In a course. The current user when there is none. */
  userId?: number;
}

/** Gives what people are good at, and their plans to learn more. */
@Injectable({ providedIn: 'root' })
export class AddonCompetencyProvider {
  private readonly sites = inject(CoreSitesProvider);

  async getLearningPlans(
    userId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonCompetencyPlanRecord[]> {
    const site = await this.sites.getSite(siteId);

    // The answer wraps the list in an object; callers get the bare list.
    return (await site.read('core_competency_get_user_plans', { userid: userId }, preSets)).plans;
  }

  async invalidateLearningPlans(userId: number, siteId?: string): Promise<void> {
    // Takes the same parameter as the read in getLearningPlans, so it concerns the plans of this
    // one user.
    await (await this.sites.getSite(siteId)).invalidate('core_competency_get_user_plans', { userid: userId });
  }

  async getLearningPlan(
    planId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonCompetencyPlanDetailsRecord> {
    return (await this.sites.getSite(siteId)).read('core_competency_get_plan', { planid: planId }, preSets);
  }

  async invalidateLearningPlan(planId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_competency_get_plan', { planid: planId });
  }

  /** @param userId The current user when there is none. */
  async getCourseCompetencies(
    courseId: number,
    userId?: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonCompetencyCourseCompetenciesRecord> {
    const site = await this.sites.getSite(siteId);
    // `||` and not `??`, so a user id of 0 also means the current user. That is the user of the
    // chosen site, which is why the site has to be fetched first.
    const params = { courseid: courseId, userid: userId || site.getUserId() };

    return site.read('core_competency_get_course_competencies', params, preSets);
  }

  async invalidateCourseCompetencies(courseId: number, userId?: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    // Fills in the user as getCourseCompetencies does; otherwise leaving out `userId` would mean
    // something else here than in the read.
    const params = { courseid: courseId, userid: userId || site.getUserId() };
    await site.invalidate('core_competency_get_course_competencies', params);
  }

  async getUserCompetency(
    { competencyId, planId, courseId = 0, userId }: AddonCompetencyPlace,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonCompetencyUserCompetencySummaryRecord> {
    const site = await this.sites.getSite(siteId);
    const params = { competencyid: competencyId };

    // The call for a plan sends no user, since the plan itself belongs to one: a `userId` given
    // along with `planId` has no effect. Without a plan the course is asked, with the current user
    // standing in for a missing or zero id.
    return planId
      ? site.read('core_competency_get_competency_in_plan', { ...params, planid: planId }, preSets)
      : site.read(
          'core_competency_get_competency_in_course',
          { ...params, courseid: courseId, userid: userId || site.getUserId() },
          preSets,
        );
  }

  async invalidateUserCompetency(
    { competencyId, planId, courseId }: AddonCompetencyPlace,
    siteId?: string,
  ): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const params = { competencyid: competencyId };
    // Chooses by `planId`, as getUserCompetency does.
    await (planId
      ? site.invalidate('core_competency_get_competency_in_plan', { ...params, planid: planId })
      : site.invalidate('core_competency_get_competency_in_course', { ...params, courseid: courseId }));
  }

  /** The competency itself, without anybody's rating. */
  async getCompetencySummary(
    competencyId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonCompetencySummaryRecord> {
    const site = await this.sites.getSite(siteId);

    // The id alone is enough: neither a user nor a plan or course plays a part in this answer.
    return site.read('core_competency_get_competency', { competencyid: competencyId }, preSets);
  }

  async invalidateCompetencySummary(competencyId: number, siteId?: string): Promise<void> {
    await (
      await this.sites.getSite(siteId)
    ).invalidate('core_competency_get_competency', {
      competencyid: competencyId,
    });
  }
}
