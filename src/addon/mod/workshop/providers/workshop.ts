import { Injectable, inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import type { CoreSiteWSPreSets } from '@classes/site';
import { type CoreListPart, goOnWithDownload, readAllRows } from '@providers/loader/list-loader';
import { CoreSitesProvider } from '@providers/sites';

import type {
  AddonModWorkshopAssignedAssessment,
  AddonModWorkshopList,
  AddonModWorkshopPlace,
  AddonModWorkshopSubmissionInfo,
  AddonModWorkshopSubmissionRecord,
  AddonModWorkshopWholeAssessment,
} from '../server';

/** Which rows of a list. */
export interface AddonModWorkshopWindow {
  groupid?: number;
  from: number;
  count: number;
}

/** More than any workshop has. A download stores the whole list with it. */
const ALL = 100000;
/** How many submissions a download asks for at once. */
const AT_ONCE = 500;

/** Reads workshops. What users write in them goes through `AddonModWorkshopOfflineProvider`. */
@Injectable({ providedIn: 'root' })
export class AddonModWorkshopProvider {
  static readonly COMPONENT = 'AddonModWorkshop';
  static readonly PHASE_SETUP = 1;
  static readonly PHASE_SUBMISSION = 2;
  static readonly PHASE_ASSESSMENT = 3;
  static readonly PHASE_CLOSED = 5;

  /** The site has an assessment, or what a teacher says to it. */
  static readonly ASSESSMENT_SAVED = 'addon_mod_workshop_assessment_saved' as CoreSiteEvent<{
    workshopId: number;
    assessmentId: number;
    userId: number;
  }>;
  /** What is stored of assessments counts as old from now on: whoever shows one reads it again. */
  static readonly ASSESSMENT_INVALIDATED = 'addon_mod_workshop_assessment_invalidated' as CoreSiteEvent<object>;

  private readonly sites = inject(CoreSitesProvider);

  async getWorkshop(cmid: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonModWorkshopPlace> {
    return (await this.sites.getSite(siteId)).read(
      'mod_workshop_get_workshop',
      { cmid },
      // Phases and deadlines say what the user may do.
      preSets,
    );
  }

  /** What the device knows of it, however old. */
  async getKnownWorkshop(cmid: number, siteId?: string): Promise<AddonModWorkshopPlace | undefined> {
    return (await this.sites.getSite(siteId)).getStoredAnswer('mod_workshop_get_workshop', { cmid });
  }

  async getSubmissions(
    workshopid: number,
    list: AddonModWorkshopList,
    { groupid = 0, from, count }: AddonModWorkshopWindow,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreListPart<AddonModWorkshopSubmissionRecord>> {
    const site = await this.sites.getSite(siteId);
    const params = { workshopid, list, groupid, from, count };

    const find = async (): Promise<CoreListPart<AddonModWorkshopSubmissionRecord> | undefined> => {
      const whole = await site.getStoredAnswer('mod_workshop_get_submissions', allSubmissions(workshopid, list));
      const chosen = whole?.items.filter(({ groupids }) => !groupid || groupids?.includes(groupid));
      const first = await site.getStoredAnswer('mod_workshop_get_submissions', { ...params, from: 0 });
      const all = chosen && goOnWithDownload(first, chosen, ({ id }) => id);

      return all && { items: all.slice(from, from + count), canLoadMore: from + count < all.length };
    };

    return site.readOrFind('mod_workshop_get_submissions', params, preSets, find, from > 0);
  }

  /** For a download. */
  async getAllSubmissions(
    workshopid: number,
    list: AddonModWorkshopList,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModWorkshopSubmissionRecord[]> {
    const site = await this.sites.getSite(siteId);
    const whole = allSubmissions(workshopid, list);
    const items = await readAllRows(
      (from) => site.read('mod_workshop_get_submissions', { ...whole, from, count: AT_ONCE }, preSets),
      ({ id }) => id,
    );
    await site.storeInWsCache('mod_workshop_get_submissions', whole, { items, canLoadMore: false });
    await site.forgetPages(
      'mod_workshop_get_submissions',
      (query) => query.workshopid === workshopid && query.list === list && query.count !== ALL,
    );

    return items;
  }

  async getReviewerAssessments(
    workshopid: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModWorkshopAssignedAssessment[]> {
    const site = await this.sites.getSite(siteId);

    return (await site.read('mod_workshop_get_reviewer_assessments', { workshopid }, preSets)).assessments;
  }

  /** @param place Of the user's own submission it knows enough to show it at once. */
  async getSubmission(
    submissionid: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
    { access, submission }: Partial<AddonModWorkshopPlace> = {},
  ): Promise<AddonModWorkshopSubmissionInfo> {
    const site = await this.sites.getSite(siteId);
    const canChange = !!access?.modifyingsubmissionallowed;

    return site.readOrFind('mod_workshop_get_submission', { submissionid }, preSets, async () =>
      submission?.id === submissionid
        ? { submission, canedit: canChange, candelete: canChange, canevaluate: false, canpublish: false }
        : undefined,
    );
  }

  /** With its form. */
  async getAssessment(
    assessmentid: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModWorkshopWholeAssessment> {
    return (await this.sites.getSite(siteId)).read('mod_workshop_get_assessment', { assessmentid }, preSets);
  }

  /** Reads several submissions at once, and stores them as if each had been opened with its assessments. */
  async downloadSubmissions(
    submissionids: number[],
    siteId?: string,
  ): Promise<(AddonModWorkshopSubmissionInfo & { assessments: AddonModWorkshopWholeAssessment[] })[]> {
    const site = await this.sites.getSite(siteId);
    const { submissions } = await site.call('mod_workshop_get_whole_submissions', { submissionids });
    for (const { assessments, ...info } of submissions) {
      await site.storeInWsCache('mod_workshop_get_submission', { submissionid: info.submission.id }, info);
      for (const assessment of assessments) {
        await site.storeInWsCache('mod_workshop_get_assessment', { assessmentid: assessment.id }, assessment);
      }
    }

    return submissions;
  }

  /** The workshop, with what its own screen shows. */
  async invalidateWorkshopData(cmid: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all([
      site.invalidate('mod_workshop_get_workshop', { cmid }),
      site.invalidate('mod_workshop_get_submissions'),
      site.invalidate('mod_workshop_get_reviewer_assessments'),
      // They hold what teachers have written to the reviewers.
      site.invalidate('mod_workshop_get_assessment'),
    ]);
  }

  async invalidateSubmissionData(submissionid: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_workshop_get_submission', { submissionid });
  }

  async invalidateAssessmentData(assessmentid: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_workshop_get_assessment', { assessmentid });
  }
}

function allSubmissions(workshopid: number, list: AddonModWorkshopList) {
  return { workshopid, list, groupid: 0, from: 0, count: ALL };
}
