import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreWrittenTemplate, repeated } from '@core/compile/written-template';
import { CoreEventsProvider } from '@providers/events';
import { CoreFilterProvider } from '@providers/filter/filter';
import { isWaiting } from '@providers/offline/item';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { escapeMarkup } from '@providers/utils/html';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import type { AddonModDataMode } from '../fields/field-base';
import type {
  AddonModDataDatabaseRecord,
  AddonModDataEntriesAnswer,
  AddonModDataEntryRecord,
  AddonModDataFieldRecord,
} from '../server';
import { AddonModDataProvider } from './data';
import { AddonModDataFieldsDelegate } from './fields-delegate';
import {
  type AddonModDataEntryAction,
  type AddonModDataItem,
  AddonModDataOfflineProvider,
  type AddonModDataWork,
} from './offline';

/** An entry with what the user has done to it, and the site doesn't know yet. */
export interface AddonModDataShownEntry extends AddonModDataEntryRecord {
  hasOffline: boolean;
  /** Its deletion waits. */
  deleted: boolean;
  items: AddonModDataItem[];
}

/** What a template can say of an entry besides its fields, or let the user do with it, and when. */
export const ACTIONS: Record<string, (entry: AddonModDataShownEntry, canApprove: boolean) => boolean> = {
  '##more##': ({ deleted }) => !deleted,
  '##edit##': ({ canmanageentry, deleted }) => canmanageentry && !deleted,
  '##delete##': ({ canmanageentry }) => canmanageentry,
  '##approve##': ({ id, approved }, canApprove) => canApprove && id > 0 && !approved,
  '##disapprove##': ({ id, approved }, canApprove) => canApprove && id > 0 && approved,
  '##comments##': () => true,
  '##timeadded##': () => true,
  '##timemodified##': () => true,
  '##userpicture##': () => true,
  '##user##': () => true,
  '##tags##': () => true,
};

const PLAIN_FOOTER = `<footer>##userpicture##<div>##user##<br>##timeadded##</div>
<span>##approve####disapprove####more####edit####delete##</span></footer>`;

@Injectable({ providedIn: 'root' })
export class AddonModDataHelperProvider {
  private readonly delegate = inject(AddonModDataFieldsDelegate);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly filters = inject(CoreFilterProvider);
  private readonly offline = inject(AddonModDataOfflineProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** What the site has allowed while the database was open holds no more, except for teachers: they go on. */
  hasClosedSince(
    { access, entries }: Pick<AddonModDataEntriesAnswer, 'access' | 'entries'>,
    { timeavailableto }: AddonModDataDatabaseRecord,
    site = this.sites.getCurrentSite(),
  ): boolean {
    const teaches =
      access.canapprove || entries.some(({ userid, canmanageentry }) => canmanageentry && userid !== site?.getUserId());

    return access.timeavailable && !teaches && !!timeavailableto && timeavailableto <= this.time.timestamp(site);
  }

  /** Approves an entry, or takes that back. The user is told when it fails. */
  async approveOrDisapproveEntry(
    dataId: number,
    entryId: number,
    approve: boolean,
    courseId: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    try {
      await this.act(approve ? 'approve' : 'disapprove', dataId, entryId, courseId, siteId);
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }

  /** Deletes an entry once the user has said yes. */
  async showDeleteEntryModal(
    dataId: number,
    entryId: number,
    courseId: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    try {
      await this.domUtils.showConfirm(
        this.translate.instant('addon.mod_data.confirmdeleterecord'),
        undefined,
        this.translate.instant('core.delete'),
      );
      if (entryId > 0) {
        await this.act('delete', dataId, entryId, courseId, siteId);
      } else {
        const items = await this.offline.getItems(dataId, siteId);
        const item = items.find(({ localId }) => localId === entryId);
        if (item && (await this.offline.remove(item))) {
          this.events.trigger(AddonModDataProvider.ENTRY_CHANGED, { dataId, entryId }, siteId);
        } else {
          this.domUtils.showErrorModal('core.offline.sentmeanwhile', true);
        }
      }
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }

  /** What teachers have written for all entries, or for a form; where they have written nothing, all fields in their order. */
  getTemplate(
    mode: AddonModDataMode,
    database: AddonModDataDatabaseRecord,
    fields: AddonModDataFieldRecord[],
  ): CoreWrittenTemplate {
    const { listtemplate, listtemplateheader = '', listtemplatefooter = '' } = database;
    const plain = fields.map((field) => drawPlainly(field, this.filters.plain(field.name))).join('');
    const text = {
      list: listtemplate
        ? `${listtemplateheader}${repeated(listtemplate)}${listtemplatefooter}`
        : repeated(`${plain}##tags####comments##${PLAIN_FOOTER}`),
      show: repeated(database.singletemplate || `${plain}##tags##${PLAIN_FOOTER}`),
      edit: database.addtemplate || plain,
      // Without one, nobody can search by single fields.
      search: database.asearchtemplate,
    }[mode];

    return new CoreWrittenTemplate(text, [...fields.map(nameInTemplate), ...Object.keys(ACTIONS)]);
  }

  /** The fields that a form shows. What isn't there can't be filled in. */
  getShownFields(database: AddonModDataDatabaseRecord, fields: AddonModDataFieldRecord[]): AddonModDataFieldRecord[] {
    const { shownNames } = this.getTemplate('edit', database, fields);

    return fields.filter((field) => shownNames.has(nameInTemplate(field)));
  }

  /**
   * Some of the site's entries, as the user has left them.
   *
   * @param addsNew The newest stand among them, so new ones belong before them.
   */
  async joinEntries(
    entries: AddonModDataEntryRecord[],
    items: AddonModDataItem[],
    fields: AddonModDataFieldRecord[],
    { groupId, siteId, addsNew }: { groupId: number; siteId: string; addsNew: boolean },
  ): Promise<AddonModDataShownEntry[]> {
    const taken = items.filter(({ isTaken }) => isTaken);
    // What the site has made of the user's work since it was asked for these entries.
    const newest = new Map(taken.flatMap(({ answer }) => (answer ? [[answer.entry.id, answer.entry]] : [])));
    const gone = new Set(taken.filter(({ work }) => work.action === 'delete').map(({ work }) => work.entryid));
    const known = new Set(entries.map(({ id }) => id));
    const sent: AddonModDataEntryRecord[] = items
      .filter(({ work, answer }) => work.action === 'add' && answer && isIn(groupId, answer.entry))
      .map(({ answer }) => answer.entry)
      .filter(({ id }) => !known.has(id))
      .reverse();

    return [
      ...(addsNew ? await this.getNewEntries(items, fields, groupId, siteId) : []),
      ...[...(addsNew ? sent : []), ...entries]
        .filter(({ id }) => !gone.has(id))
        .map((entry) => this.withWork(newest.get(entry.id) ?? entry, items, fields)),
    ];
  }

  /** What the site has, with what waits. */
  private withWork(
    entry: AddonModDataEntryRecord,
    items: AddonModDataItem[],
    fields: AddonModDataFieldRecord[],
  ): AddonModDataShownEntry {
    const own = items.filter(
      ({ work, isTaken, answer }) => !isTaken && (work.entryid || answer?.entry.id) === entry.id,
    );
    const waiting = own.filter(isWaiting);
    const find = (action: AddonModDataEntryAction): AddonModDataWork | undefined =>
      waiting.find(({ work }) => work.action === action)?.work;
    const edit = waiting.findLast(({ work }) => ['add', 'edit'].includes(work.action));
    const contents = edit && this.delegate.getContents(fields, edit.work.values, edit.files, entry.id);

    return {
      ...entry,
      ...(edit && { contents: { ...entry.contents, ...contents }, groupid: edit.work.groupid }),
      approved: !!find('approve') || (entry.approved && !find('disapprove')),
      deleted: !!find('delete'),
      hasOffline: waiting.length > 0,
      items: own,
    };
  }

  /** New entries that the site doesn't have yet, the newest first. */
  private getNewEntries(
    items: AddonModDataItem[],
    fields: AddonModDataFieldRecord[],
    groupId: number,
    siteId: string,
  ): Promise<AddonModDataShownEntry[]> {
    return this.sites.getSite(siteId).then((site) => {
      const { fullname = '', userpictureurl } = site.getInfo() ?? {};

      return items
        .filter(({ work, answer }) => !answer && work.action === 'add' && isIn(groupId, work))
        .map((item) => ({
          id: item.localId,
          databaseid: item.work.databaseid,
          groupid: item.work.groupid,
          userid: site.getUserId(),
          fullname,
          userpictureurl,
          timecreated: 0,
          timemodified: 0,
          approved: false,
          canmanageentry: true,
          contents: this.delegate.getContents(fields, item.work.values, item.files, item.localId),
          hasOffline: isWaiting(item),
          deleted: false,
          items: [item],
        }))
        .reverse();
    });
  }

  private async act(
    action: AddonModDataEntryAction,
    databaseid: number,
    entryid: number,
    courseId: number,
    siteId: string,
  ): Promise<void> {
    const preSets: CoreSiteWSPreSets = { lastKnown: true };
    const site = await this.sites.getSite(siteId);
    const { databases } = await site.read('mod_data_get_databases', { courseid: courseId }, preSets);
    const { coursemodule, name } = databases.find(({ id }) => id === databaseid)!;
    await this.offline.save(
      { databaseid, cmid: coursemodule, action, entryid, groupid: 0, name, values: {} },
      {},
      siteId,
    );
  }
}

/** As teachers write it. */
export function nameInTemplate({ name }: AddonModDataFieldRecord): string {
  return `[[${name}]]`;
}

/** A field below its name. */
function drawPlainly(field: AddonModDataFieldRecord, name: string): string {
  return `<p class="addon-mod-data-plain"><b>${escapeMarkup(name)}</b><br>${escapeMarkup(nameInTemplate(field))}</p>`;
}

function isIn(groupId: number, { groupid }: { groupid: number }): boolean {
  return !groupId || !groupid || groupid === groupId;
}
