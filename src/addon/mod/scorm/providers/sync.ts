import { Injectable, inject } from '@angular/core';

import { CoreRefusedError } from '@classes/errors';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import { withSaved } from '../classes/attempts';
import { AddonModScormOfflineProvider, type AddonModScormWork } from './offline';

/** Sends results. */
@Injectable({ providedIn: 'root' })
export class AddonModScormSyncProvider extends CoreSyncBaseProvider<AddonModScormWork> {
  protected readonly offline = inject(AddonModScormOfflineProvider);

  async send(work: AddonModScormWork, { site, write }: CoreOfflineSending): Promise<void> {
    const { scormid, attempt, device, scoes } = work;
    const changes = Object.entries(scoes).map(([id, { revision, tracks }]) => [id, { revision, tracks }]);
    const params = { scormid, attempt, device, scoes: Object.fromEntries(changes) };
    const saved = await write('mod_scorm_save_tracks', params).catch((error) => {
      if (!(error instanceof CoreRefusedError) || error.errorcode !== 'scormattemptchanged') {
        throw error;
      }
      // Somebody has gone on with it on another device. Both results stay, in an attempt each, where there is one left.
      const all = Object.entries(scoes).map(([id, { revision, before, whole, tracks }]) => [
        id,
        { revision, tracks: { ...(whole ?? before), ...tracks } },
      ]);

      return write('mod_scorm_save_tracks', { ...params, scoes: Object.fromEntries(all), isown: true });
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
}
