import { Injectable } from '@angular/core';

import type { CoreQuestionAnswers } from '@core/question/server';
import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';
import type { CoreOfflineItem } from '@providers/offline/queue';

import type { AddonModQuizAttemptRecord, AddonModQuizProgress, AddonModQuizRecord } from '../server';

/** What was done in an attempt and is not on the site yet. */
export interface AddonModQuizWork {
  quizid: number;
  courseid: number;
  /** Of the quiz. */
  name: string;
  attemptid: number;
  /** The page that the user was on. */
  page: number;
  answers: CoreQuestionAnswers;
  /** A button of a question that the user has pressed, which is among the answers. */
  button?: string;
  /** A draft that is saved while the user goes on. */
  isDraft?: boolean;
  finish?: boolean;
  timeup?: boolean;
}

/** What is always said of an attempt. */
export function workOf(
  quiz: AddonModQuizRecord,
  attempt: AddonModQuizAttemptRecord,
): Omit<AddonModQuizWork, 'answers'> {
  return {
    quizid: quiz.id,
    courseid: quiz.course,
    name: quiz.name,
    attemptid: attempt.id,
    page: attempt.currentpage,
  };
}

/** Keeps the answers of attempts on the device until the site has them. */
@Injectable({ providedIn: 'root' })
export class AddonModQuizOfflineProvider extends CoreOfflineBaseProvider<
  AddonModQuizWork,
  number,
  AddonModQuizProgress
> {
  readonly component = 'AddonModQuiz';

  protected syncIdOf = ({ quizid }: AddonModQuizWork): number => quizid;

  protected override keyOf = ({ attemptid }: AddonModQuizWork): number => attemptid;

  /** Nothing when the site has all that was done in the attempt. */
  async getItem(
    quizId: number,
    attemptId: number,
    siteId?: string,
  ): Promise<CoreOfflineItem<AddonModQuizWork> | undefined> {
    return (await this.getItems(quizId, siteId)).find(({ work }) => work.attemptid === attemptId);
  }
}
