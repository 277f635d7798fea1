import { Injectable, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import { type CoreOfflineItem, type CoreOfflineOptions, isWaiting } from '@providers/offline/item';
import { CoreOfflineBaseProvider, type CoreOfflineFormAccess } from '@providers/offline/offline-base';
import { CoreTranslateProvider } from '@providers/translate';

import type { AddonModLessonFinish, AddonModLessonPlace, AddonModLessonStart, AddonModLessonStep } from '../server';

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
}

/** An answer that is being written. */
export interface AddonModLessonAnswerWork {
  lessonid: number;
  cmid: number;
  name: string;
  retakeid: string;
  pageid: number;
  /** By the names of the fields. */
  values: Record<string, string | number | boolean | undefined>;
}

/** Keeps attempts on the device until the site has them: each of them is one piece of work, however long it is. */
@Injectable({ providedIn: 'root' })
export class AddonModLessonOfflineProvider extends CoreOfflineBaseProvider<
  AddonModLessonWork,
  number,
  AddonModLessonPlace
> {
  readonly component = 'AddonModLesson';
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
    return (await this.getItems(lessonId, siteId)).find((item) => isWaiting(item) && item.work.retake.id === retakeId);
  }

  /**
   * For the form of a question: what stands in it is kept by itself, and becomes a step of the attempt when it is saved.
   *
   * @param toStep Stores the step.
   */
  forAnswers(
    siteId: string,
    toStep: (answer: AddonModLessonAnswerWork) => Promise<CoreOfflineItem>,
  ): { inForm(first: AddonModLessonAnswerWork, about?: unknown): CoreOfflineFormAccess<any> } {
    return {
      inForm: (first, about) => {
        const drafts = this.inForm(first as never, about, siteId);

        return {
          ...drafts,
          open: async (localId) => {
            const item = await drafts.open(localId);

            return item?.isSaved ? undefined : item;
          },
          save: async (answer, { localId }) => {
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
