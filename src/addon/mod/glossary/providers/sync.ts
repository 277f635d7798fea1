/*
 * Sends glossary entries that wait on the device to the site, with one `mod_glossary_add_entry`
 * call for each piece of work. `send` uploads the files if there are some, adds the entry, drops
 * the cached glossary and then announces the new entry, in that order. Waiting work can only add:
 * `sendChange` always rejects. `describe` names a waiting entry by its concept and links to its
 * module.
 */
import { Injectable, inject } from '@angular/core';

import { CoreRefusedError } from '@classes/errors';
import { CoreEventsProvider } from '@providers/events';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import { AddonModGlossaryProvider } from './glossary';
import { AddonModGlossaryOfflineProvider, type AddonModGlossaryWork } from './offline';

@Injectable({ providedIn: 'root' })
export class AddonModGlossarySyncProvider extends CoreSyncBaseProvider<AddonModGlossaryWork> {
  override readonly areIndependent = true;
  protected readonly offline = inject(AddonModGlossaryOfflineProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly glossaries = inject(AddonModGlossaryProvider);

  async send(work: AddonModGlossaryWork, sending: CoreOfflineSending): Promise<{ entryid: number }> {
    const { glossaryid, cmid, concept, definition, categories, aliases, haslinks, usedynalink } = work;
    const { write, files, uploadFiles, siteId } = sending;
    // Without files nothing is uploaded and `itemid` is 0. The link options go along only where
    // they count: with `haslinks` true and `usedynalink` false, `usedynalink: 0` is sent, but
    // neither `casesensitive` nor `fullmatch`.
    const answer = await write('mod_glossary_add_entry', {
      glossaryid,
      concept: concept.trim(),
      definition,
      itemid: files.length ? await uploadFiles() : 0,
      options: {
        aliases,
        categories: categories.join(),
        ...(haslinks && { usedynalink: Number(usedynalink) }),
        ...(haslinks &&
          usedynalink && { casesensitive: Number(work.casesensitive), fullmatch: Number(work.fullmatch) }),
      },
    });
    // Has to come before the event, or listeners that read the glossary again could still get the
    // old answer from the cache.
    await this.glossaries.invalidateGlossary(cmid, siteId);
    this.events.trigger(AddonModGlossaryProvider.ADD_ENTRY_EVENT, { glossaryId: glossaryid }, siteId);

    return answer;
  }

  /** The site can't change what it has. */
  override sendChange(): Promise<never> {
    return Promise.reject(
      new CoreRefusedError('sentmeanwhile', this.translate.instant('addon.mod_glossary.sentmeanwhile')),
    );
  }

  describe = ({ concept, definition, aliases, cmid }: AddonModGlossaryWork): CoreOfflineDescription => ({
    name: concept,
    text: definition || aliases,
    link: `/module?id=${cmid}`,
  });
}
