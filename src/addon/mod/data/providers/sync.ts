import { Injectable, inject } from '@angular/core';

import { toPlainText } from '@providers/utils/html';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import type { AddonModDataEntryRecord, AddonModDataEntryValues } from '../server';
import { AddonModDataProvider } from './data';
import { AddonModDataOfflineProvider, type AddonModDataWork } from './offline';

type Answer = { entry: AddonModDataEntryRecord } | null;

/** More of a text is no name. */
const NAME_LENGTH = 60;

@Injectable({ providedIn: 'root' })
export class AddonModDataSyncProvider extends CoreSyncBaseProvider<AddonModDataWork> {
  override readonly areIndependent = true;
  protected readonly offline = inject(AddonModDataOfflineProvider);
  private readonly data = inject(AddonModDataProvider);

  async send(work: AddonModDataWork, sending: CoreOfflineSending): Promise<Answer> {
    const { databaseid, entryid, action } = work;
    const { write, siteId } = sending;
    switch (action) {
      case 'add': {
        const answer = await write('mod_data_add_entry', { databaseid, ...(await this.toValues(work, sending)) });
        await this.data.entryAdded(answer.entry, siteId);

        return answer;
      }
      case 'edit':
        return this.update(entryid, work, sending);
      case 'delete':
        return this.delete(databaseid, entryid, sending);
      default: {
        const answer = await write('mod_data_approve_entry', { entryid, approve: action === 'approve' });
        await this.data.entryChanged(answer.entry, siteId);

        return answer;
      }
    }
  }

  /** A teacher's change approves an entry, so it must not arrive after the approval was taken back. */
  override recordOf = ({ entryid }: AddonModDataWork): number => entryid;

  /** The site has an older version of a new entry. */
  override sendChange = (work: AddonModDataWork, answer: Answer, sending: CoreOfflineSending): Promise<Answer> =>
    this.update(answer!.entry.id, work, sending);

  override withdraw = (
    { databaseid }: AddonModDataWork,
    answer: Answer,
    sending: CoreOfflineSending,
  ): Promise<Answer> => this.delete(databaseid, answer!.entry.id, sending);

  describe({ name, values, cmid }: AddonModDataWork): CoreOfflineDescription {
    const texts = Object.values(values)
      .flat()
      .filter((value): value is string => typeof value === 'string' && /\p{L}/u.test(value))
      .map((text) => toPlainText(text).trim());

    return {
      name: texts[0]?.slice(0, NAME_LENGTH) || name,
      text: texts.join('\n'),
      link: `/module?id=${cmid}`,
    };
  }

  private async update(entryid: number, work: AddonModDataWork, sending: CoreOfflineSending): Promise<Answer> {
    const answer = await sending.write('mod_data_update_entry', {
      entryid,
      ...(await this.toValues(work, sending, true)),
    });
    await this.data.entryChanged(answer.entry, sending.siteId);

    return answer;
  }

  private async delete(databaseid: number, entryid: number, { write, siteId }: CoreOfflineSending): Promise<Answer> {
    await write('mod_data_delete_entry', { entryid });
    await this.data.entryDeleted(databaseid, entryid, siteId);

    return null;
  }

  /** @param isKnown The site has the entry: without a list it would keep a file that was taken out. */
  private async toValues(
    { groupid, values, files: names = [] }: AddonModDataWork,
    { files, uploadFiles }: CoreOfflineSending,
    isKnown = false,
  ): Promise<AddonModDataEntryValues> {
    const all: AddonModDataEntryValues = { groupid, values };
    // A field may be newer than the form in which its file was chosen.
    for (const name of new Set([...(isKnown ? names : []), ...files.map(({ field = '' }) => field)])) {
      all[name as `f_${number}`] = await uploadFiles(name);
    }

    return all;
  }
}
