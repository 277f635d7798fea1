import { Injectable, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import type { CoreSiteEvent } from '@classes/events';
import { type CoreSite, type CoreSiteWSPreSets } from '@classes/site';
import { CoreEventsProvider } from '@providers/events';
import { addRows, goOnWithDownload } from '@providers/loader/list-loader';
import { CoreSitesProvider } from '@providers/sites';

import type {
  AddonModDataCriterion,
  AddonModDataDatabaseRecord,
  AddonModDataEntriesAnswer,
  AddonModDataEntriesQuery,
  AddonModDataEntryAnswer,
  AddonModDataEntryRecord,
  AddonModDataFieldRecord,
  AddonModDataSortKey,
} from '../server';

/** What the user looks for in a list, in which order, and how far they have got. */
export interface AddonModDataSearchState {
  text: string;
  searchingAdvanced: boolean;
  advanced: AddonModDataCriterion[];
  /** A search is in force. */
  searching: boolean;
  sortBy: AddonModDataSortKey;
  sortDirection: 'ASC' | 'DESC';
  /** From 0. */
  page: number;
}

export const NO_SEARCH: AddonModDataSearchState = {
  text: '',
  searchingAdvanced: false,
  advanced: [],
  searching: false,
  sortBy: '0',
  sortDirection: 'DESC',
  page: 0,
};

/** How many entries a download asks for at once. */
const AT_ONCE = 50;

@Injectable({ providedIn: 'root' })
export class AddonModDataProvider {
  static readonly COMPONENT = 'AddonModData';
  static readonly ENTRIES_PER_PAGE = 25;
  /** An entry was changed here: what shows it has to be read again. */
  static readonly ENTRY_CHANGED = 'addon_mod_data_entry_changed' as CoreSiteEvent<{ dataId: number; entryId: number }>;

  private readonly events = inject(CoreEventsProvider);
  private readonly sites = inject(CoreSitesProvider);

  async getDatabase(
    courseId: number,
    cmId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModDataDatabaseRecord> {
    const site = await this.sites.getSite(siteId);
    const found = await site.readEntry('mod_data_get_databases', { courseid: courseId }, preSets, ({ databases }) =>
      databases.find(({ coursemodule }) => coursemodule === cmId),
    );
    if (!found) {
      throw new CoreError();
    }

    return found;
  }

  async getFields(
    dataId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModDataFieldRecord[]> {
    return (await (await this.sites.getSite(siteId)).read('mod_data_get_fields', { databaseid: dataId }, preSets))
      .fields;
  }

  /** One page of a list, with what the user may do at this hour. */
  async getEntries(
    dataId: number,
    groupId: number,
    { searching, searchingAdvanced, text, advanced, sortBy, sortDirection, page }: AddonModDataSearchState,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModDataEntriesAnswer> {
    const site = await this.sites.getSite(siteId);
    const query: AddonModDataEntriesQuery = {
      databaseid: dataId,
      groupid: groupId,
      search: searching && !searchingAdvanced ? text : '',
      advsearch: searching && searchingAdvanced ? advanced : [],
      sort: sortBy,
      order: sortDirection,
      from: page * AddonModDataProvider.ENTRIES_PER_PAGE,
      count: AddonModDataProvider.ENTRIES_PER_PAGE,
    };

    return site.readOrFind(
      'mod_data_get_entries',
      query,
      preSets,
      () => this.findDownloaded(query, site),
      query.from > 0,
    );
  }

  async getEntry(
    entryId: number,
    groupId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModDataEntryAnswer> {
    const site = await this.sites.getSite(siteId);

    return site.readOrFind('mod_data_get_entry', { entryid: entryId, groupid: groupId }, preSets, () =>
      this.findStored(entryId, groupId, site),
    );
  }

  /** Reads all entries, so that they are there without a connection. */
  async downloadEntries(
    dataId: number,
    siteId: string,
    preSets: CoreSiteWSPreSets,
  ): Promise<AddonModDataEntryRecord[]> {
    const site = await this.sites.getSite(siteId);
    const { entries } = await readAll(dataId, (query) => readPart(query, site, preSets));
    await site.forgetPages(
      'mod_data_get_entries',
      (query) => query.databaseid === dataId && isPlain(query) && query.count !== AT_ONCE,
    );

    return entries;
  }

  async invalidateDatabaseData(courseId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_data_get_databases', { courseid: courseId });
  }

  async invalidateFieldsData(dataId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_data_get_fields', { databaseid: dataId });
  }

  async invalidateEntriesData(dataId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_data_get_entries', { databaseid: dataId });
  }

  async invalidateEntryData(_dataId: number, entryId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_data_get_entry', { entryid: entryId });
  }

  /** The site has a new entry. Lists that are stored show it, also when the site can't be asked again. */
  async entryAdded(entry: AddonModDataEntryRecord, siteId: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.amendWsCache('mod_data_get_entries', { databaseid: entry.databaseid }, (answer, query) => {
      if (isPlain(query) && (!query.groupid || !entry.groupid || query.groupid === entry.groupid)) {
        answer.entries.unshift(...(query.from ? [] : [entry]));
        answer.total++;
        answer.all++;
      }
    });
    await this.changed(entry.databaseid, entry.id, site);
  }

  async entryChanged(entry: AddonModDataEntryRecord, siteId: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.amendWsCache('mod_data_get_entries', { databaseid: entry.databaseid }, (answer) => {
      answer.entries = answer.entries.map((old) => (old.id === entry.id ? entry : old));
    });
    await site.amendWsCache('mod_data_get_entry', { entryid: entry.id }, (answer) => (answer.entry = entry));
    await this.changed(entry.databaseid, entry.id, site);
  }

  async entryDeleted(dataId: number, entryId: number, siteId: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.amendWsCache('mod_data_get_entries', { databaseid: dataId }, (answer, query) => {
      const left = answer.entries.filter(({ id }) => id !== entryId);
      if (left.length < answer.entries.length || (isPlain(query) && !query.groupid)) {
        answer.total--;
        answer.all--;
      }
      answer.entries = left;
    });
    await this.changed(dataId, entryId, site);
  }

  /** More may hang on the change, such as what the user may see. */
  private async changed(dataId: number, entryId: number, site: CoreSite): Promise<void> {
    await Promise.all([
      site.invalidate('mod_data_get_entries', { databaseid: dataId }),
      // The neighbours of others may be other ones now.
      site.invalidate('mod_data_get_entry'),
    ]);
    this.events.trigger(AddonModDataProvider.ENTRY_CHANGED, { dataId, entryId }, site.getId());
  }

  /** A page of the list, from a download that has stored all entries. Only the site can search them. */
  private async findDownloaded(
    query: AddonModDataEntriesQuery,
    site: CoreSite,
  ): Promise<AddonModDataEntriesAnswer | undefined> {
    const { databaseid, groupid, from, count } = query;
    const whole = isPlain(query) ? await this.getStored(databaseid, groupid, site) : undefined;
    if (!whole) {
      return undefined;
    }
    // The others go on from what the site has said last.
    const first = await site.getStoredAnswer('mod_data_get_entries', { ...query, from: 0 });
    const all = goOnWithDownload(
      first && { items: first.entries, canLoadMore: first.entries.length < first.total, total: first.total },
      whole.entries,
      ({ id }) => id,
    );

    return {
      entries: all.slice(from, from + count),
      total: all.length,
      all: all.length,
      access: (first ?? whole).access,
    };
  }

  /** The entries of a group, if all of them are on the device. */
  private async getStored(
    dataId: number,
    groupId: number,
    site: CoreSite,
  ): Promise<AddonModDataEntriesAnswer | undefined> {
    const answer = await readAll(dataId, async (query) => {
      const part = await site.getStoredAnswer('mod_data_get_entries', query);
      if (!part) {
        throw new CoreError();
      }

      return part;
    }).catch(() => undefined);

    return (
      answer && {
        ...answer,
        entries: answer.entries.filter(({ groupid }) => !groupId || !groupid || groupid === groupId),
      }
    );
  }

  /** An entry that came with a list, and was never opened. */
  private async findStored(
    entryId: number,
    groupId: number,
    site: CoreSite,
  ): Promise<AddonModDataEntryAnswer | undefined> {
    const isWanted = ({ id }: AddonModDataEntryRecord): boolean => id === entryId;
    const lists = (await site.getStoredAnswers('mod_data_get_entries')).filter(({ entries }) => entries.some(isWanted));
    const seen = lists.at(0);
    const databaseId = seen?.entries.find(isWanted)!.databaseid;
    const database = (await site.getStoredAnswers('mod_data_get_databases'))
      .flatMap(({ databases }) => databases)
      .find(({ id }) => id === databaseId);
    if (!seen || !database) {
      return undefined;
    }
    // The site names the neighbours among all entries, also where the user has searched for this one.
    const whole = lists.find(({ total, all }) => total === all);
    const { entries, access } = (await this.getStored(database.id, groupId, site)) ?? whole ?? seen;
    const place = entries.findIndex(isWanted);

    return {
      entry: seen.entries.find(isWanted)!,
      courseid: database.course,
      cmid: database.coursemodule,
      previousid: entries[place - 1]?.id,
      nextid: place < 0 ? undefined : entries[place + 1]?.id,
      canapprove: access.canapprove,
      ratinginfo: seen.ratinginfo,
    };
  }
}

/**
 * Reads a part of all entries. The site may give fewer at once, but stored parts are found by their places, so each has to be
 * whole. What the user changes meanwhile is in the stored one only.
 */
async function readPart(
  query: AddonModDataEntriesQuery,
  site: CoreSite,
  preSets: CoreSiteWSPreSets,
): Promise<AddonModDataEntriesAnswer> {
  const add = (answer: AddonModDataEntriesAnswer, { entries, ratinginfo }: AddonModDataEntriesAnswer): void => {
    answer.entries = addRows(answer.entries, entries, ({ id }) => id);
    answer.ratinginfo?.items.push(...(ratinginfo?.items ?? []));
  };
  const addToStored = (more: AddonModDataEntriesAnswer): Promise<void> =>
    site.amendWsCache('mod_data_get_entries', query, (stored) => add(stored, more));

  const older = await site.getStoredAnswer('mod_data_get_entries', query);
  const part = await site.read('mod_data_get_entries', query, preSets);
  const wanted = Math.min(query.count, part.total - query.from);
  try {
    for (let given = part.entries.length; given < wanted;) {
      const next = { ...query, from: query.from + given, count: wanted - given };
      const more = await site.read('mod_data_get_entries', next, { ...preSets, saveToCache: false });
      if (!more.entries.length) {
        break;
      }
      given += more.entries.length;
      add(part, more);
      await addToStored(more);
    }
  } catch (error) {
    // An earlier download stays whole.
    if (older) {
      await addToStored(older);
    }
    throw error;
  }

  return part;
}

async function readAll(
  databaseid: number,
  read: (query: AddonModDataEntriesQuery) => Promise<AddonModDataEntriesAnswer>,
): Promise<AddonModDataEntriesAnswer> {
  const all: AddonModDataEntryRecord[] = [];
  const query: AddonModDataEntriesQuery = {
    databaseid,
    groupid: 0,
    search: '',
    advsearch: [],
    sort: NO_SEARCH.sortBy,
    order: NO_SEARCH.sortDirection,
    from: 0,
    count: AT_ONCE,
  };
  const first = await read(query);
  all.push(...first.entries);
  for (let from = AT_ONCE; all.length < first.total; from += AT_ONCE) {
    const { entries } = await read({ ...query, from });
    if (!entries.length) {
      break;
    }
    all.push(...entries);
  }
  // Somebody may have added one between two parts.
  const known = new Map(all.map((entry) => [entry.id, entry]));

  return { ...first, entries: [...known.values()] };
}

/** All entries, newest first. */
function isPlain({ search, advsearch, sort, order }: AddonModDataEntriesQuery): boolean {
  return !search && !advsearch.length && sort === NO_SEARCH.sortBy && order === NO_SEARCH.sortDirection;
}
