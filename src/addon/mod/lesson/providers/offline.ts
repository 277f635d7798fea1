import { Injectable, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import {
  type CoreOfflineDraft,
  type CoreOfflineItem,
  type CoreOfflineOptions,
  isWaiting,
} from '@providers/offline/item';
import { CoreOfflineBaseProvider, type CoreOfflineFormAccess } from '@providers/offline/offline-base';
import { CoreTranslateProvider } from '@providers/translate';

import { findEnd } from '../classes/access';
import { type AddonModLessonValues, givenIn } from '../classes/fields';
import { isAnswered } from '../classes/judge';
import type {
  AddonModLessonFinish,
  AddonModLessonHead,
  AddonModLessonPlace,
  AddonModLessonRecord,
  AddonModLessonShownPage,
  AddonModLessonStart,
  AddonModLessonStep,
} from '../server';
import { AddonModLessonProvider } from './lesson';

/** What was done in one attempt and is not on the site yet. */
export interface AddonModLessonWork {
  lessonid: number;
  cmid: number;
  /** Of the lesson. */
  name: string;
  retake: AddonModLessonStart;
  /** How many steps came before these. */
  from: number;
  steps: AddonModLessonStep[];
  finish?: AddonModLessonFinish;
  /** Nothing was done in it, and it is to count as if it had never been begun. */
  isDiscarded?: boolean;
}

/** An answer that is being written. */
export interface AddonModLessonAnswerWork {
  lessonid: number;
  cmid: number;
  name: string;
  retakeid: string;
  /** How many steps of the attempt came before. */
  from: number;
  /** What decides whether anything was answered. */
  page: Pick<AddonModLessonShownPage, 'id' | 'type' | 'answers'>;
  values: AddonModLessonValues;
}

/** Keeps attempts on the device until the site has them: each of them is one piece of work, however long it is. */
@Injectable({ providedIn: 'root' })
export class AddonModLessonOfflineProvider extends CoreOfflineBaseProvider<
  AddonModLessonWork,
  number,
  AddonModLessonPlace
> {
  readonly component = 'AddonModLesson';
  private readonly lessons = inject(AddonModLessonProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** What is read and stored again must not change between the two. */
  private keeping: Promise<unknown> = Promise.resolve();

  protected syncIdOf = ({ lessonid }: AddonModLessonWork): number => lessonid;

  /** What the site has refused stays beside what follows. */
  protected override keyOf = ({ retake, from }: AddonModLessonWork): string | undefined =>
    retake && `${retake.id}:${from}`;

  /** Steps that wait already stay before the new ones. */
  override keep(
    work: AddonModLessonWork,
    options: CoreOfflineOptions = {},
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<CoreOfflineItem<AddonModLessonWork>> {
    const kept = this.keeping.then(async () => {
      const waiting = (await this.getWaiting(work.lessonid, work.retake.id, siteId))?.work;
      const before = waiting?.steps.slice(0, Math.max(0, work.from - waiting.from)) ?? [];
      if (waiting && (waiting.finish || before.length < waiting.steps.length)) {
        // It was open in two windows.
        throw new CoreError(this.translate.instant('addon.mod_lesson.wentonelsewhere'));
      }
      const whole = waiting ? { ...work, from: waiting.from, steps: [...before, ...work.steps] } : work;

      return super.keep(whole, options, siteId);
    });
    this.keeping = kept.catch(() => undefined);

    return kept;
  }

  /** What of an attempt is going to be sent. */
  async getWaiting(
    lessonId: number,
    retakeId: string,
    siteId?: string,
  ): Promise<CoreOfflineItem<AddonModLessonWork> | undefined> {
    return (await this.getItems(lessonId, siteId)).find(
      (item) => isWaiting(item) && item.work.retake.id === retakeId && !item.work.isDiscarded,
    );
  }

  /** What stood on the screen when the time ran out counts, also when the application had ended before. */
  async finishLate(
    lesson: AddonModLessonRecord,
    { retakes, open }: { retakes: AddonModLessonHead[]; open?: AddonModLessonHead },
    siteId: string,
  ): Promise<void> {
    const last = retakes.at(-1);
    if (!last || last.finish || open) {
      return;
    }
    const { id, version, timestart, endtime, count } = last;
    // What belongs to an earlier page was overtaken on another device.
    const findAnswer = async (): Promise<CoreOfflineItem<any> | undefined> =>
      (await this.getDrafts(lesson.id, siteId)).find(({ draft }) => {
        const { work, time }: CoreOfflineDraft<any> = draft!;

        return work.retakeid === id && work.from === count && time <= endtime * 1000;
      });
    const access = (await findAnswer()) && (await this.lessons.getAccessAtEnd(lesson.id, siteId));
    const now = (await this.sites.getSite(siteId)).now() / 1000;
    const goesOn = !!access && findEnd(access, last, now) !== undefined;
    const item = goesOn ? undefined : await findAnswer();
    if (item) {
      const { work, time }: CoreOfflineDraft<AddonModLessonAnswerWork> = item.draft!;
      const given = givenIn(work.values);
      await this.keep(
        {
          lessonid: lesson.id,
          cmid: lesson.coursemodule,
          name: lesson.name,
          retake: { id, version, timestart },
          from: count,
          steps: isAnswered(work.page, given) ? [{ ...given, pageid: work.page.id, time }] : [],
          finish: { time: endtime, isoutoftime: true },
        },
        {},
        siteId,
      );
      await this.remove(item);
    }
  }

  /**
   * For the form of a question: what stands in it is kept by itself, and becomes a step of the attempt when it is saved.
   *
   * @param toStep Stores the step.
   */
  forAnswers(
    siteId: string,
    toStep: (answer: AddonModLessonAnswerWork) => Promise<CoreOfflineItem>,
  ): { inForm(first: AddonModLessonAnswerWork): CoreOfflineFormAccess<any> } {
    return {
      inForm: (first) => {
        // Who has answered a question and comes back to it begins with an empty form.
        const about = [first.retakeid, first.from, first.page.id];
        const drafts = this.inForm(first as never, about, siteId);
        // The attempt may have gone on elsewhere, and come to the question again.
        const findLeft = async (): Promise<CoreOfflineItem<any> | undefined> =>
          (await this.getDrafts(first.lessonid, siteId)).findLast(({ draft }) => {
            const { retakeid, page }: AddonModLessonAnswerWork = (draft as CoreOfflineDraft<any>).work;

            return retakeid === first.retakeid && page.id === first.page.id;
          });

        return {
          ...drafts,
          open: async (localId) => {
            const item = (await drafts.open(localId)) ?? (localId ? undefined : await findLeft());

            return item?.isSaved ? undefined : item;
          },
          keep: async (answer, { localId }) => {
            const item = await toStep(answer as never);
            if (localId) {
              await drafts.discard(localId);
            }

            return item;
          },
        };
      },
    };
  }
}
