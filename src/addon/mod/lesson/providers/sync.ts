/*
 * Brings waiting attempts to the site and keeps what is stored on the device in step with the
 * answers. In send, a discarded attempt goes to withdraw; any other is written first, and the
 * place that comes back passes through follow into the stored attempt, the list of attempts and
 * the memory. Stored data is changed only after the write has succeeded. Apart from that, describe
 * puts such work, or an answer still being written, into words.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';
import { toPlainText } from '@providers/utils/html';

import type { AddonModLessonPlace } from '../server';
import { AddonModLessonProvider } from './lesson';
import { AddonModLessonMemoryProvider } from './memory';
import { type AddonModLessonAnswerWork, type AddonModLessonWork, AddonModLessonOfflineProvider } from './offline';

/** Sends attempts. */
@Injectable({ providedIn: 'root' })
export class AddonModLessonSyncProvider extends CoreSyncBaseProvider<AddonModLessonWork> {
  protected readonly offline = inject(AddonModLessonOfflineProvider);
  override readonly outdatedCodes = ['lessonchanged', 'wentonelsewhere'];
  private readonly lessons = inject(AddonModLessonProvider);
  private readonly memory = inject(AddonModLessonMemoryProvider);

  async send(work: AddonModLessonWork, sending: CoreOfflineSending): Promise<void> {
    if (work.isDiscarded) {
      return this.withdraw(work, undefined, sending);
    }
    const { site, siteId, write } = sending;
    const { lessonid, retake, from, steps, finish } = work;
    const { password } = await this.lessons.getPassword(lessonid, siteId);
    const place = await write('mod_lesson_take', { lessonid, password, retake, from, steps, finish });
    await this.follow(work, place, site);
    // Work that carries no steps, such as a finish alone, gives no warning, even where the end
    // counts late answers.
    if (place.end?.late && steps.length) {
      await this.syncProvider.addWarning(
        this.component,
        lessonid,
        this.translate.instant('addon.mod_lesson.answerslate', { name: work.name, count: place.end.late }),
        siteId,
      );
    }
  }

  override async withdraw(
    { lessonid, retake }: AddonModLessonWork,
    _answer: unknown,
    { site, write }: CoreOfflineSending,
  ): Promise<void> {
    await write('mod_lesson_discard_retake', { lessonid, retakeid: retake.id });
    await site.amendWsCache('mod_lesson_get_lesson', { lessonid }, (access) => {
      access.retakes = access.retakes.filter(({ id }) => id !== retake.id);
    });
  }

  /** Choices have no words of their own. They are counted, so that nobody takes an attempt for an empty one. */
  describe(work: AddonModLessonWork | AddonModLessonAnswerWork): CoreOfflineDescription {
    const { name, cmid } = work;
    if ('steps' in work && work.isDiscarded) {
      // Its user has done nothing, and needn't hear of it.
      return {};
    }
    const texts = 'steps' in work ? work.steps.map(({ text }) => text) : Object.values(work.values);
    const words = texts.map((text) => (typeof text === 'string' ? toPlainText(text).trim() : '')).filter(Boolean);
    // Steps with a text are counted too, and their words follow the count. A button 5, a choice
    // [2] and the text "Rome" give a count of 2 and then "Rome". A count of 0 is filtered out
    // below.
    const count = 'steps' in work ? work.steps.filter(({ jump, button }) => !jump && !button).length : 0;

    return {
      name,
      text: [count && this.translate.instant('addon.mod_lesson.answercount', { $a: count }), ...words]
        .filter(Boolean)
        .join('\n\n'),
      link: `/module?id=${cmid}`,
    };
  }

  /** What is stored follows the attempt, so that it can go on without a connection at any moment. */
  private async follow(
    { lessonid, from, steps, finish }: AddonModLessonWork,
    place: AddonModLessonPlace,
    site: CoreOfflineSending['site'],
  ): Promise<void> {
    const { retake } = place;
    const params = { lessonid, retakeid: retake.id };
    // Work from the very beginning replaces the stored attempt; later work keeps the first steps
    // up to from and puts its own after them. With from 3, five stored steps and two sent ones,
    // three stay and two follow, so sending the same steps again doubles nothing.
    await Promise.all([
      from
        ? site.amendWsCache('mod_lesson_get_retake', params, (stored) =>
            Object.assign(stored, place, { steps: [...stored.steps.slice(0, from), ...steps] }),
          )
        : site.storeInWsCache('mod_lesson_get_retake', params, { ...place, steps }),
      site.amendWsCache('mod_lesson_get_lesson', { lessonid }, (access) => {
        // The old entry of this attempt gives way to the new one, or a first entry is added. The
        // order by number matters: finishLate takes the last entry for the latest attempt.
        access.retakes = [...access.retakes.filter(({ id }) => id !== retake.id), retake].sort(
          (a, b) => a.number - b.number,
        );
      }),
    ]);
    const memory = await this.memory.get(lessonid, site.getId());
    // The memory may belong to another attempt by now, or have an ending other than one that
    // waits. Then it is left as it is.
    if (finish && memory?.retakeid === retake.id && memory.ending === 'waits') {
      await this.memory.set({ ...memory, ending: 'sent' }, site.getId());
    }
  }
}
