import { Injectable, inject } from '@angular/core';

import { CoreRefusedError } from '@classes/errors';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import type { AddonModScormSaveParams, AddonModScormScoState } from '../server';
import { type AddonModScormChange, AddonModScormOfflineProvider, type AddonModScormWork } from './offline';

/** Sends results. */
@Injectable({ providedIn: 'root' })
export class AddonModScormSyncProvider extends CoreSyncBaseProvider<AddonModScormWork> {
  protected readonly offline = inject(AddonModScormOfflineProvider);

  async send(work: AddonModScormWork, { site, write }: CoreOfflineSending): Promise<void> {
    const { scormid, attempt, device } = work;
    const save = (
      more: Partial<AddonModScormSaveParams>,
      toState: (change: AddonModScormChange) => AddonModScormScoState,
    ) =>
      write('mod_scorm_save_tracks', {
        scormid,
        attempt,
        device,
        ...more,
        scoes: Object.fromEntries(Object.entries(work.scoes).map(([id, change]) => [id, toState(change)])),
      });

    const saved = await save({}, ({ revision, tracks }) => ({ revision, tracks })).catch((error) => {
      if (!(error instanceof CoreRefusedError) || error.errorcode !== 'scormattemptchanged') {
        throw error;
      }

      // Somebody has gone on with it on another device. Both results stay, in an attempt each.
      return save({ attempt: `${attempt}/${device}`, copyof: attempt }, ({ before, tracks }) => ({
        revision: 0,
        tracks: { ...before, ...tracks },
      }));
    });

    await site.amendWsCache('mod_scorm_get_attempts', { scormid }, (stored) => {
      stored.attempts = [...stored.attempts.filter(({ key }) => key !== saved.attempt.key), saved.attempt].sort(
        (first, second) => first.number - second.number,
      );
      stored.grade = saved.grade;
    });
  }

  /** Results have no words, but nobody wants to lose them. */
  describe({ name, number, cmid }: AddonModScormWork): CoreOfflineDescription {
    return {
      name,
      text: this.translate.instant('addon.mod_scorm.attemptnumber', { $a: number }),
      link: `/module?id=${cmid}`,
    };
  }
}
