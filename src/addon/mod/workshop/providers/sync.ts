import { Injectable, inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import { CoreEventsProvider } from '@providers/events';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { answersOf, toData } from '../classes/answers';
import { AddonModWorkshopHelperProvider } from './helper';
import {
  type AddonModWorkshopAssessmentEvaluationWork,
  type AddonModWorkshopAssessmentWork,
  AddonModWorkshopOfflineProvider,
  type AddonModWorkshopSubmissionEvaluationWork,
  type AddonModWorkshopSubmissionWork,
  type AddonModWorkshopWork,
} from './offline';
import { AddonModWorkshopProvider } from './workshop';

/** Sends what was done in workshops. */
@Injectable({ providedIn: 'root' })
export class AddonModWorkshopSyncProvider extends CoreSyncBaseProvider<AddonModWorkshopWork> {
  /** The background has sent something of a workshop, or the site has refused it. */
  static readonly AUTO_SYNCED = 'addon_mod_workshop_auto_synced' as CoreSiteEvent<{ workshopId: number }>;

  protected readonly offline = inject(AddonModWorkshopOfflineProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly helper = inject(AddonModWorkshopHelperProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly workshops = inject(AddonModWorkshopProvider);

  async send(work: AddonModWorkshopWork, sending: CoreOfflineSending): Promise<unknown> {
    try {
      switch (work.kind) {
        case 'submission':
          return await this.sendSubmission(work, sending);
        case 'assessment':
          return await this.sendAssessment(work, sending);
        case 'submissionevaluation':
          return await this.evaluateSubmission(work, sending);
        default:
          return await this.evaluateAssessment(work, sending);
      }
    } finally {
      // Also after a refusal: something is other than the user knows.
      await this.workshops.invalidateWorkshopData(work.cmid, sending.siteId);
    }
  }

  /** The user has given it up, but the site has got it. What was changed can't be as it was before. */
  override async withdraw(work: AddonModWorkshopWork, _answer: unknown, { write }: CoreOfflineSending): Promise<void> {
    if (work.kind === 'submission' && (work.deleted || !work.submissionid)) {
      await write('mod_workshop_save_submission', { workshopid: work.workshopid, deleted: !work.deleted });
    }
  }

  override toWork = ({ data, ...params }: Record<string, any>): Partial<AddonModWorkshopWork> => {
    // The choice for no grade has a value of its own.
    const grades = ['gradeover', 'gradinggradeover'].filter((name) => params[name] === null).map((name) => [name, -1]);

    return { ...params, ...Object.fromEntries(grades), ...(data && { values: answersOf(data) }) };
  };

  override autoSynced(workshopId: number, siteId: string): void {
    this.events.trigger(AddonModWorkshopSyncProvider.AUTO_SYNCED, { workshopId }, siteId);
  }

  describe(work: AddonModWorkshopWork): CoreOfflineDescription {
    const { title } = work;
    const link = `/module?id=${work.cmid}`;
    switch (work.kind) {
      case 'submission':
        return {
          name: work.deleted ? this.translate.instant('addon.mod_workshop.deletionof', { $a: title }) : title,
          text: work.deleted ? undefined : (work.content ?? ''),
          link,
        };
      case 'assessment':
        return {
          name: this.translate.instant('addon.mod_workshop.assessmentof', { $a: title }),
          // Criteria of the site's own have other names for what is written.
          text: [...Object.values(work.values).flatMap((answers) => Object.values(answers)), work.feedbackauthor]
            .filter((answer) => answer && typeof answer === 'string')
            .join('<br>'),
          link,
        };
      default:
        return {
          name: this.translate.instant('addon.mod_workshop.evaluationof', { $a: title }),
          text: work.kind === 'submissionevaluation' ? work.feedbackauthor : work.feedbackreviewer,
          link,
        };
    }
  }

  private async sendSubmission(
    { workshopid, cmid, title, content, hasfiles, deleted }: AddonModWorkshopSubmissionWork,
    { site, siteId, write, files, uploadFiles }: CoreOfflineSending,
  ): Promise<unknown> {
    const answer = await write('mod_workshop_save_submission', {
      workshopid,
      ...(deleted
        ? { deleted }
        : {
            title,
            content: content === undefined ? undefined : this.textUtils.formatHtmlLines(content),
            itemid: hasfiles ? (files.length ? await uploadFiles() : 0) : undefined,
          }),
    });
    await site.amendWsCache('mod_workshop_get_workshop', { cmid }, (place) => {
      const canWrite = this.helper.canWrite(place, site);
      const hasSubmission = !!answer.submission;
      place.submission = answer.submission;
      Object.assign(place.access, {
        creatingsubmissionallowed: canWrite && !hasSubmission,
        modifyingsubmissionallowed: canWrite && hasSubmission,
      });
    });
    if (answer.submission?.id) {
      await this.workshops.invalidateSubmissionData(answer.submission.id, siteId);
    }

    return answer;
  }

  private async sendAssessment(
    { workshopid, assessmentid, values, feedbackauthor, hasfiles, weight }: AddonModWorkshopAssessmentWork,
    { site, siteId, write, files, uploadFiles }: CoreOfflineSending,
  ): Promise<unknown> {
    const answer = await write('mod_workshop_save_assessment', {
      assessmentid,
      data: toData(values),
      feedbackauthor: feedbackauthor === undefined ? undefined : this.textUtils.formatHtmlLines(feedbackauthor),
      itemid: hasfiles ? (files.length ? await uploadFiles() : 0) : undefined,
      weight,
    });
    await site.storeInWsCache('mod_workshop_get_assessment', { assessmentid }, answer);
    await site.amendWsCache('mod_workshop_get_reviewer_assessments', { workshopid }, ({ assessments }) =>
      assessments.forEach((known) => known.id === assessmentid && Object.assign(known, { grade: answer.grade })),
    );
    await this.assessmentSaved(workshopid, assessmentid, answer.submission?.id, siteId);

    return answer;
  }

  private async evaluateSubmission(
    { submissionid, published, gradeover, feedbackauthor }: AddonModWorkshopSubmissionEvaluationWork,
    { site, write }: CoreOfflineSending,
  ): Promise<unknown> {
    const answer = await write('mod_workshop_evaluate_submission', {
      submissionid,
      published,
      gradeover: gradeover < 0 ? null : gradeover,
      feedbackauthor: this.textUtils.formatHtmlLines(feedbackauthor),
    });
    await site.storeInWsCache('mod_workshop_get_submission', { submissionid }, answer);

    return answer;
  }

  private async evaluateAssessment(
    { workshopid, assessmentid, weight, gradinggradeover, feedbackreviewer }: AddonModWorkshopAssessmentEvaluationWork,
    { site, siteId, write }: CoreOfflineSending,
  ): Promise<unknown> {
    const answer = await write('mod_workshop_evaluate_assessment', {
      assessmentid,
      weight,
      gradinggradeover: (gradinggradeover ?? 0) < 0 ? null : gradinggradeover,
      feedbackreviewer: feedbackreviewer === undefined ? undefined : this.textUtils.formatHtmlLines(feedbackreviewer),
    });
    await site.storeInWsCache('mod_workshop_get_assessment', { assessmentid }, answer);
    await this.assessmentSaved(workshopid, assessmentid, answer.submission?.id, siteId);

    return answer;
  }

  private async assessmentSaved(
    workshopId: number,
    assessmentId: number,
    submissionId: number | undefined,
    siteId: string,
  ): Promise<void> {
    if (submissionId) {
      await this.workshops.invalidateSubmissionData(submissionId, siteId);
    }
    const userId = (await this.sites.getSite(siteId)).getUserId();
    this.events.trigger(AddonModWorkshopProvider.ASSESSMENT_SAVED, { workshopId, assessmentId, userId }, siteId);
  }
}
