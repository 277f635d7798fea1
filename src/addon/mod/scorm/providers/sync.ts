import { Injectable, inject } from '@angular/core';

import { CoreRefusedError } from '@classes/errors';
import { ONLY_FROM_SITE } from '@core/course/providers/course';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import { withSaved } from '../classes/attempts';
import type { AddonModScormSavedRecord } from '../server';
import { AddonModScormOfflineProvider, type AddonModScormWork } from './offline';

/** Sends results. */
@Injectable({ providedIn: 'root' })
export class AddonModScormSyncProvider extends CoreSyncBaseProvider<AddonModScormWork> {
  protected readonly offline = inject(AddonModScormOfflineProvider);

  async send(work: AddonModScormWork, sending: CoreOfflineSending): Promise<void> {
    const { scormid, cmid, scoes } = work;
    const { site } = sending;
    const saved = await this.save(work, sending).catch(async (error) => {
      if (!isRefusedFor('invalidtracks', error)) {
        throw error;
      }
      // A new version of the package may lack an entry. The results of the others count all the same.
      const { scoes: known } = await site.read('mod_scorm_get_scorm', { cmid }, ONLY_FROM_SITE);
      const left = Object.entries(scoes).filter(([id]) => known.some((sco) => sco.id === Number(id)));
      if (!left.length) {
        throw error;
      }

      return this.save({ ...work, scoes: Object.fromEntries(left) }, sending);
    });

    await site.amendWsCache('mod_scorm_get_attempts', { scormid }, (stored) =>
      Object.assign(stored, withSaved(stored, saved)),
    );
  }

  /** The site has what was done before in the same run. */
  override sendChange = (work: AddonModScormWork, _answer: unknown, sending: CoreOfflineSending): Promise<void> =>
    this.send(work, sending);

  /** Results have no words, but nobody wants to lose them. The attempt's number may change until the site has it. */
  describe({ name, cmid }: AddonModScormWork): CoreOfflineDescription {
    return {
      name,
      text: this.translate.instant('addon.mod_scorm.results'),
      link: `/module?id=${cmid}`,
    };
  }

  private save(
    { scormid, attempt, device, scoes }: AddonModScormWork,
    { write }: CoreOfflineSending,
  ): Promise<AddonModScormSavedRecord> {
    const changes = Object.entries(scoes).map(([id, { revision, tracks }]) => [id, { revision, tracks }]);
    const params = { scormid, attempt, device, scoes: Object.fromEntries(changes) };

    return write('mod_scorm_save_tracks', params).catch((error) => {
      if (!isRefusedFor('scormattemptchanged', error)) {
        throw error;
      }
      // Somebody has gone on with it on another device. Both results stay, in an attempt each, where there is one left.
      const all = Object.entries(scoes).map(([id, { revision, before, whole, tracks }]) => [
        id,
        { revision, tracks: { ...(whole ?? before), ...tracks } },
      ]);

      return write('mod_scorm_save_tracks', { ...params, scoes: Object.fromEntries(all), isown: true });
    });
  }
}

function isRefusedFor(code: string, error: unknown): boolean {
  return error instanceof CoreRefusedError && error.errorcode === code;
}
