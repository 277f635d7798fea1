import { Injectable } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';
import type { CoreOfflineItem } from '@providers/offline/queue';

import type { AddonModWorkshopAnswers } from '../classes/answers';
import { AddonModWorkshopProvider } from './workshop';

interface Place {
  workshopid: number;
  cmid: number;
  /** Of the submission that it is about: markup. */
  title: string;
}

/** What becomes of the user's own submission. What its form doesn't offer is missing. */
export interface AddonModWorkshopSubmissionWork extends Place {
  kind: 'submission';
  /** The site has it. */
  submissionid?: number;
  content?: string;
  hasfiles: boolean;
  /** The rest is as it was until then, should it be restored. */
  deleted?: boolean;
  /** Of what is deleted: the site lacked some of it. */
  waschanged?: boolean;
}

export interface AddonModWorkshopAssessmentWork extends Place {
  kind: 'assessment';
  assessmentid: number;
  values: AddonModWorkshopAnswers;
  feedbackauthor?: string;
  hasfiles: boolean;
  weight?: number;
}

/** What a teacher says to a submission. */
export interface AddonModWorkshopSubmissionEvaluationWork extends Place {
  kind: 'submissionevaluation';
  submissionid: number;
  published?: boolean;
  /** Below 0: none. */
  gradeover: number;
  feedbackauthor: string;
}

/** What a teacher says to an assessment. */
export interface AddonModWorkshopAssessmentEvaluationWork extends Place {
  kind: 'assessmentevaluation';
  assessmentid: number;
  weight?: number;
  /** Below 0: none. */
  gradinggradeover?: number;
  feedbackreviewer?: string;
}

export type AddonModWorkshopWork =
  | AddonModWorkshopSubmissionWork
  | AddonModWorkshopAssessmentWork
  | AddonModWorkshopSubmissionEvaluationWork
  | AddonModWorkshopAssessmentEvaluationWork;

export type AddonModWorkshopItem<Work extends AddonModWorkshopWork = AddonModWorkshopWork> = CoreOfflineItem<Work>;

/** Keeps what users do in workshops until the site has it. Of everything the last wish counts. */
@Injectable({ providedIn: 'root' })
export class AddonModWorkshopOfflineProvider extends CoreOfflineBaseProvider<AddonModWorkshopWork, number, any> {
  readonly component = AddonModWorkshopProvider.COMPONENT;
  /** The first one kept the answers of an assessment a second time, as the site got them when it was saved. */
  override readonly version = 2;
  override convert = (work: any): AddonModWorkshopWork => ({ ...work, data: undefined });
  protected syncIdOf = ({ workshopid }: AddonModWorkshopWork): number => workshopid;
  protected override keyOf = (work: AddonModWorkshopWork): string => {
    switch (work.kind) {
      case 'submission':
        return `submission ${work.workshopid}`;
      case 'submissionevaluation':
        return `${work.kind} ${work.submissionid}`;
      default:
        return `${work.kind} ${work.assessmentid}`;
    }
  };
}

export function isSubmission(item: AddonModWorkshopItem): item is AddonModWorkshopItem<AddonModWorkshopSubmissionWork> {
  return item.work?.kind === 'submission';
}

export function isAssessment(item: AddonModWorkshopItem): item is AddonModWorkshopItem<AddonModWorkshopAssessmentWork> {
  return item.work?.kind === 'assessment';
}
