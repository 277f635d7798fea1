import { Injectable, inject } from '@angular/core';

import { CoreRefusedError } from '@classes/errors';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import type { AddonModChoiceRecord } from '../server';
import { type AddonModChoiceAnswer, AddonModChoiceOfflineProvider } from './offline';

@Injectable({ providedIn: 'root' })
export class AddonModChoiceSyncProvider extends CoreSyncBaseProvider<AddonModChoiceAnswer> {
  protected readonly offline = inject(AddonModChoiceOfflineProvider);

  async send(
    { cmid, options }: AddonModChoiceAnswer,
    { site, write }: CoreOfflineSending,
  ): Promise<AddonModChoiceRecord> {
    try {
      const choice = await write('mod_choice_answer', { cmid, options });
      await site.storeInWsCache('mod_choice_get_choice', { cmid }, choice);

      return choice;
    } catch (error) {
      // Something is other than the user knows, such as an answer from another device.
      await site.invalidate('mod_choice_get_choice', { cmid });
      const { errorcode, details } = error as Partial<CoreRefusedError>;
      throw details?.theirs
        ? new CoreRefusedError(errorcode!, this.translate.instant('addon.mod_choice.answeredsince'), '', details)
        : error;
    }
  }

  describe = ({ cmid, name, texts }: AddonModChoiceAnswer): CoreOfflineDescription => ({
    name: [name, texts.join(', ')].filter(Boolean).join(': '),
    link: `/module?id=${cmid}`,
  });
}
