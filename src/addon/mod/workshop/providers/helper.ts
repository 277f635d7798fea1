import { Injectable, inject } from '@angular/core';

import { isWaiting } from '@providers/offline/item';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';

import type {
  AddonModWorkshopAssessmentRecord,
  AddonModWorkshopPhaseRecord,
  AddonModWorkshopPlace,
  AddonModWorkshopSubmissionRecord,
} from '../server';
import { type AddonModWorkshopItem, isAssessment, isSubmission } from './offline';

/** A choice of a list of grades or weights. */
export interface AddonModWorkshopOption {
  value: number;
  label: string;
}

/** Teachers may give up to this many times the weight of a usual assessment. */
const MOST_WEIGHT = 16;

/** What several screens of a workshop do. */
@Injectable({ providedIn: 'root' })
export class AddonModWorkshopHelperProvider {
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  readonly weights = Array.from({ length: MOST_WEIGHT + 1 }, (_, weight) => weight);

  /** Whether a grade was given. 0 is one. */
  readonly showGrade = (grade: unknown): boolean => grade !== undefined && grade !== null && grade !== '';

  readonly getAssessmentId = ({ assessmentid, id }: AddonModWorkshopAssessmentRecord): number => assessmentid || id;

  /** Whether the user may write now. Sites tell by what they have themselves: what only waits here is new to them. */
  canWrite({ access, submission, workshop }: AddonModWorkshopPlace, site = this.sites.getCurrentSite()): boolean {
    const isAllowed = submission ? access.modifyingsubmissionallowed : access.creatingsubmissionallowed;

    return !!isAllowed && !site?.hasEnded(workshop.submissionend);
  }

  /** Examples are assessed on the workshop's own page, unless the site names another one. */
  linkExamples(phases: AddonModWorkshopPhaseRecord[], url?: string): void {
    phases
      .flatMap(({ tasks }) => tasks)
      .filter(({ code, link }) => !link && /^(prepare)?examples$/.test(code))
      .forEach((task) => (task.link = url));
  }

  /** What may stand in place of a calculated grade: nothing, or a grade up to the best one. */
  getGradeOptions(most: number): AddonModWorkshopOption[] {
    return [
      { value: -1, label: this.translate.instant('addon.mod_workshop.nogradeover') },
      ...Array.from({ length: Math.floor(most) + 1 }, (_, index) => Math.floor(most) - index).map((value) => ({
        value,
        label: String(value),
      })),
    ];
  }

  /** The user's submission as the user knows it: with what waits to be sent, but without what the site has refused. */
  getOwnSubmission(
    { submission, workshop }: Pick<AddonModWorkshopPlace, 'submission' | 'workshop'>,
    items: AddonModWorkshopItem[],
    site = this.sites.getCurrentSite(),
  ): AddonModWorkshopSubmissionRecord | undefined {
    const item = items.filter(isSubmission).findLast(({ isRefused }) => !isRefused);
    if (!item) {
      return submission;
    }
    if (item.isTaken) {
      return item.answer.submission && { ...submission, ...item.answer.submission };
    }
    const { work, files } = item;
    const { userid, fullname: userfullname, userpictureurl } = site?.getInfo() ?? {};

    return {
      workshopid: workshop.id,
      userid,
      userfullname,
      userpictureurl,
      ...submission,
      title: work.title,
      content: work.content ?? submission?.content,
      attachmentfiles: work.hasfiles ? files : submission?.attachmentfiles,
      offline: !work.deleted,
      deleted: !!work.deleted,
    };
  }

  /** Says of assessments what the site doesn't know of them yet, or has refused, and what it has just said. */
  addUnsent<Assessment extends AddonModWorkshopAssessmentRecord>(
    assessments: Assessment[],
    items: AddonModWorkshopItem[],
  ): Assessment[] {
    return assessments.map((assessment) => {
      const id = this.getAssessmentId(assessment);
      const own = items.filter(isAssessment).filter(({ work }) => work.assessmentid === id);
      const taken = own.find(({ isTaken }) => isTaken);

      return {
        ...assessment,
        ...(taken && { grade: taken.answer.grade }),
        offline: own.some(isWaiting),
        refused: own.some(({ isRefused }) => isRefused),
      };
    });
  }
}
