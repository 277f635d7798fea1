import { Injectable } from '@angular/core';

import { CoreError } from '@classes/errors';
import type { CoreOfflineItem } from '@providers/offline/item';
import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';

import type { AddonModDataEntryRecord } from '../server';
import { AddonModDataProvider } from './data';

export type AddonModDataEntryAction = 'add' | 'approve' | 'delete' | 'disapprove' | 'edit';

/** What somebody does to an entry. */
export interface AddonModDataWork {
  databaseid: number;
  cmid: number;
  action: AddonModDataEntryAction;
  /** 0 for a new one. */
  entryid: number;
  groupid: number;
  /** What the user calls it, as long as nothing is entered that could be its name. */
  name: string;
  /** By the names of the form's controls. */
  values: Record<string, unknown>;
  /** What was written in a form has them: names of the fields that hold a file, which are those of the form's lists. */
  files?: string[];
}

export type AddonModDataItem = CoreOfflineItem<AddonModDataWork>;

@Injectable({ providedIn: 'root' })
export class AddonModDataOfflineProvider extends CoreOfflineBaseProvider<
  AddonModDataWork,
  number,
  { entry: AddonModDataEntryRecord } | null
> {
  readonly component = AddonModDataProvider.COMPONENT;
  protected syncIdOf = ({ databaseid }: AddonModDataWork): number => databaseid;

  /** An entry is approved or not, changed and deleted: the last of each counts. */
  protected override keyOf({ entryid, action }: AddonModDataWork): string | undefined {
    return entryid ? `${action.replace('disapprove', 'approve')} ${entryid}` : undefined;
  }

  /** The site's id of a new entry that has waited, once the site has it. */
  async getSentId(localId: number, siteId: string): Promise<number | undefined> {
    return (await this.answerTo(localId, siteId))?.entry.id;
  }

  /** Gives the id under which an entry is edited. While a new one is being changed, that is still its first one. */
  async getFormId(dataId: number, entryId: number, siteId = this.sites.getCurrentSiteId()): Promise<number> {
    const items = [...(await this.getDrafts(dataId, siteId)), ...(await this.getItems(dataId, siteId))];

    return items.find(({ work, answer }) => work?.action === 'add' && answer?.entry.id === entryId)?.localId ?? entryId;
  }

  /** Rejects when no such action waits. */
  async getEntry(
    dataId: number,
    entryId: number,
    action: AddonModDataEntryAction,
    siteId?: string,
  ): Promise<AddonModDataItem> {
    const items = await this.getItems(dataId, siteId);
    const found = items.find(({ work }) => work?.entryid === entryId && work.action === action);
    if (!found) {
      throw new CoreError('Nothing like that waits');
    }

    return found;
  }

  /**
   * Takes an action back.
   *
   * @returns False when the site had it before.
   */
  async deleteEntry(
    dataId: number,
    entryId: number,
    action: AddonModDataEntryAction,
    siteId?: string,
  ): Promise<boolean> {
    return this.remove(await this.getEntry(dataId, entryId, action, siteId));
  }
}
