import { Injectable, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreError } from '@classes/errors';
import type { CoreSiteEvent } from '@classes/events';
import { type CoreSite, type CoreSiteWSPreSets } from '@classes/site';
import type { CoreOfflineItem } from '@providers/offline/item';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';

import type {
  AddonModAssignAssignRecord,
  AddonModAssignParticipantRecord,
  AddonModAssignPluginRecord,
  AddonModAssignSubmissionStatusRecord,
} from '../server';
import { hasOpenedSince } from '../classes/opening';
import { type AddonModAssignGradeWork, AddonModAssignOfflineProvider, type AddonModAssignWork } from './offline';

/** A submission that was saved, by its ids. */
export interface AddonModAssignSubmissionNotice {
  assignmentId: number;
  submissionId?: number;
  userId: number;
}

/** Which grade of which attempt a grader has seen. */
export type AddonModAssignGradeVersion = Pick<
  AddonModAssignGradeWork,
  'timemodified' | 'teammodified' | 'attemptnumber'
>;

/** How many submissions a site gives in one answer. */
const AT_ONCE = 50;

/** Reads assignments and submissions, and saves submissions. */
@Injectable({ providedIn: 'root' })
export class AddonModAssignProvider {
  static readonly COMPONENT = 'AddonModAssign';
  /** Saved on the site, or on the device until it can be sent. */
  static readonly SUBMISSION_SAVED_EVENT =
    'addon_mod_assign_submission_saved' as CoreSiteEvent<AddonModAssignSubmissionNotice>;
  static readonly SUBMITTED_FOR_GRADING_EVENT =
    'addon_mod_assign_submitted_for_grading' as CoreSiteEvent<AddonModAssignSubmissionNotice>;

  /** The user has graded a submission, or said something to it. */
  static readonly GRADED_EVENT = 'addon_mod_assign_graded' as CoreSiteEvent<{ assignmentId: number; userId: number }>;

  static readonly SUBMISSION_STATUS_NEW = 'new';
  static readonly SUBMISSION_STATUS_REOPENED = 'reopened';
  static readonly SUBMISSION_STATUS_DRAFT = 'draft';
  static readonly SUBMISSION_STATUS_SUBMITTED = 'submitted';
  /** A filter of the list of submissions only. */
  static readonly NEED_GRADING = 'needgrading';
  static readonly UNLIMITED_ATTEMPTS = -1;
  static readonly ATTEMPT_REOPEN_METHOD_NONE = 'none';

  private readonly offline = inject(AddonModAssignOfflineProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  getAssignment(
    courseId: number,
    moduleId: number,
    siteId?: string,
    preSets?: CoreSiteWSPreSets,
  ): Promise<AddonModAssignAssignRecord> {
    return this.findAssignment(courseId, ({ cmid }) => cmid === moduleId, siteId, preSets);
  }

  getAssignmentById(
    courseId: number,
    assignId: number,
    siteId?: string,
    preSets?: CoreSiteWSPreSets,
  ): Promise<AddonModAssignAssignRecord> {
    return this.findAssignment(courseId, ({ id }) => id === assignId, siteId, preSets);
  }

  async invalidateAssignments(courseId: number, siteId?: string): Promise<void> {
    await (await this.site(siteId)).invalidate('mod_assign_get_assignments', { courseids: [courseId] });
  }

  /** @param userId The user who is signed in when there is none. */
  async getSubmissionStatus(
    assignid: number,
    userId = 0,
    siteId?: string,
    preSets?: CoreSiteWSPreSets,
  ): Promise<AddonModAssignSubmissionStatusRecord> {
    const site = await this.site(siteId);
    const userid = userId === site.getUserId() ? 0 : userId;

    // Whether something can be handed in depends on the hour.
    return site.read('mod_assign_get_submission_status', { assignid, userid }, preSets);
  }

  /** The same for whoever is signed in. What the site has said before the assignment was opened no longer counts after that. */
  async getOwnSubmissionStatus(
    assign: AddonModAssignAssignRecord,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModAssignSubmissionStatusRecord> {
    const site = await this.site(siteId);
    let askedAt = performance.now();
    const status = await this.getSubmissionStatus(assign.id, 0, site.getId(), {
      ...preSets,
      onStored: (isCurrent, time) => {
        askedAt = time;
        preSets.onStored?.(isCurrent, time);
      },
    });
    const now = site.now();
    // Of an answer from before this start of the application nobody knows more.
    const time = askedAt && now - performance.now() + askedAt;
    const { lastattempt } = status;

    return hasOpenedSince(assign, status, time / 1000, now / 1000)
      ? { ...status, lastattempt: { ...lastattempt, canedit: true } }
      : status;
  }

  async invalidateSubmissionStatus(assignid: number, siteId?: string): Promise<void> {
    const site = await this.site(siteId);
    await Promise.all([
      site.invalidate('mod_assign_get_submission_status', { assignid }),
      // How much is said about it by now.
      site.invalidate('core_comment_count_comments', { component: 'assignsubmission_comments' }),
    ]);
  }

  /** Everybody whose submission the user may see. */
  async getSubmissions(
    assignid: number,
    siteId?: string,
    preSets?: CoreSiteWSPreSets,
  ): Promise<AddonModAssignParticipantRecord[]> {
    return (await (await this.site(siteId)).read('mod_assign_get_submissions', { assignid }, preSets)).submissions;
  }

  /** What was graded on this device counts as graded. */
  withGrades(
    submissions: AddonModAssignParticipantRecord[],
    items: CoreOfflineItem<AddonModAssignWork>[],
  ): AddonModAssignParticipantRecord[] {
    const graded = new Set(
      items
        .filter(({ isRefused }) => !isRefused)
        .flatMap(({ work }) => (work.kind === 'grade' && typeof work.values.grade === 'number' ? [work.userid] : [])),
    );

    return submissions.map((entry) =>
      graded.has(entry.submitid)
        ? { ...entry, gradingstatus: entry.gradingstatus.replace('notgraded', 'graded'), needsgrading: false }
        : entry,
    );
  }

  /** Whether there are participants whose submissions the user may not see. */
  async hidesParticipants(assignid: number, siteId?: string, preSets?: CoreSiteWSPreSets): Promise<boolean> {
    return !!(await (await this.site(siteId)).read('mod_assign_get_submissions', { assignid }, preSets))
      .hidesparticipants;
  }

  /** Reads the submissions of many users at once, so that each of them can be opened without a connection. */
  async downloadSubmissions(
    assignid: number,
    userIds: number[],
    siteId?: string,
  ): Promise<AddonModAssignSubmissionStatusRecord[]> {
    const site = await this.site(siteId);
    const downloaded: AddonModAssignSubmissionStatusRecord[] = [];
    for (let start = 0; start < userIds.length; start += AT_ONCE) {
      const userids = userIds.slice(start, start + AT_ONCE);
      const { statuses } = await site.call('mod_assign_get_submission_statuses', { assignid, userids });
      for (const { userid, status } of statuses) {
        await site.storeInWsCache('mod_assign_get_submission_status', { assignid, userid }, status);
        downloaded.push(status);
      }
    }

    return downloaded;
  }

  async invalidateSubmissions(assignid: number, siteId?: string): Promise<void> {
    await (await this.site(siteId)).invalidate('mod_assign_get_submissions', { assignid });
  }

  /** Hands in what was saved as a draft, on the site or on the device. */
  async submitForGrading(
    { id, course }: AddonModAssignAssignRecord,
    timemodified: number,
    acceptStatement: boolean,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<AddonModAssignSubmissionStatusRecord | undefined> {
    return this.offline.sendSubmission(
      { assignid: id, courseid: course, timemodified, submitted: true, accepted: acceptStatement },
      siteId,
    );
  }

  /** @param asWritten As its author wrote it, to be edited. */
  getPluginText({ texts = [] }: AddonModAssignPluginRecord, asWritten = false): string {
    return texts.map(({ text, source }) => (asWritten ? source || text : text)).join('');
  }

  getPluginFiles({ fileareas = [] }: AddonModAssignPluginRecord): CoreSiteFile[] {
    return fileareas.flatMap(({ files }) => files);
  }

  private async findAssignment(
    courseId: number,
    isWanted: (assign: AddonModAssignAssignRecord) => boolean,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModAssignAssignRecord> {
    const site = await this.site(siteId);
    const courses = { courseids: [courseId] };
    const assign = await site.readEntry('mod_assign_get_assignments', courses, preSets, ({ assignments }) =>
      assignments.find(isWanted),
    );
    if (!assign) {
      throw new CoreError(this.translate.instant('core.course.erroropenmodule'));
    }

    return assign;
  }

  private site(siteId?: string): Promise<CoreSite> {
    return this.sites.getSite(siteId);
  }
}
