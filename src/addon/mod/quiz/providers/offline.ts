import { Injectable } from '@angular/core';

import type { CoreWSError } from '@classes/errors';
import type { CoreQuestionAnswers } from '@core/question/server';
import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';
import type { CoreOfflineItem, CoreOfflineOptions } from '@providers/offline/queue';

import { mergeAnswers } from '../classes/answers';
import type { AddonModQuizAttemptRecord, AddonModQuizProgress, AddonModQuizRecord } from '../server';

/** What was done in an attempt and is not on the site yet. */
export interface AddonModQuizWork {
  quizid: number;
  courseid: number;
  /** Missing in what was stored by earlier versions. */
  cmid?: number;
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
  /** The user has been told that everything goes out by itself, so what is left to do is done without asking. */
  isLeft?: boolean;
}

/** What is always said of an attempt. */
export function workOf(
  quiz: AddonModQuizRecord,
  attempt: AddonModQuizAttemptRecord,
): Omit<AddonModQuizWork, 'answers'> {
  return {
    quizid: quiz.id,
    courseid: quiz.course,
    cmid: quiz.coursemodule,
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

  /** What is read and stored again must not change between the two. */
  private keeping: Promise<unknown> = Promise.resolve();

  protected syncIdOf = ({ quizid }: AddonModQuizWork): number => quizid;

  protected override keyOf = ({ attemptid }: AddonModQuizWork): number => attemptid;

  /** Answers that wait already stay, unless there are newer ones, whichever tab has given them. */
  override keep(
    work: AddonModQuizWork,
    options: CoreOfflineOptions = {},
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<CoreOfflineItem<AddonModQuizWork>> {
    const keep = async (tries = 3): Promise<CoreOfflineItem<AddonModQuizWork>> => {
      const item = await this.getItem(work.quizid, work.attemptid, siteId);
      const { answers = {}, button = '', finish, timeup, isLeft } = item?.work ?? {};
      // A button is pressed once.
      const { [button]: _, ...stored } = answers;
      // What was typed in the last moment must not undo that the attempt was handed in.
      const isOver = !item?.isRefused && {
        finish: work.finish || finish,
        timeup: work.timeup || timeup,
        isLeft: work.isLeft || isLeft,
      };

      const merged = { ...work, ...isOver, answers: mergeAnswers(stored, work.answers) };
      // Another tab may take the data in between, and its answers must stay, too.
      const replaces = tries ? (item?.callid ?? '') : undefined;

      return super.keep(merged, { ...options, replaces }, siteId).catch((error) => {
        if (tries && (error as CoreWSError | undefined)?.errorcode === 'savedelsewhere') {
          return keep(tries - 1);
        }
        throw error;
      });
    };
    const kept = this.keeping.then(() => keep());
    this.keeping = kept.catch(() => undefined);

    return kept;
  }

  override async save(
    work: AddonModQuizWork,
    options: CoreOfflineOptions = {},
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<AddonModQuizProgress | undefined> {
    return this.queue.sendItem(await this.keep(work, options, siteId));
  }

  /** Nothing when the site has all that was done in the attempt. */
  async getItem(
    quizId: number,
    attemptId: number,
    siteId?: string,
  ): Promise<CoreOfflineItem<AddonModQuizWork> | undefined> {
    return (await this.getItems(quizId, siteId)).find(({ work }) => work.attemptid === attemptId);
  }
}
