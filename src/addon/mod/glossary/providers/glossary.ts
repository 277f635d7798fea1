/*
 * Reads glossaries and their entries from the site, and answers from the device when a download
 * has stored them. A download fetches all entries in the mode "all", in parts whose parameters
 * allEntries builds; the same function later finds those parts again. From them the provider works
 * out each order itself, following the rules of the site, and joins the result to the first page
 * that the site gave last. Single entries and the check for used concepts draw on the same stored
 * parts, and an incomplete download counts as none.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import type { ServerParams } from '@classes/server';
import type { CoreSite, CoreSiteWSPreSets } from '@classes/site';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreFilterHelperProvider } from '@providers/filter/helper';
import { goOnWithDownload } from '@providers/loader/list-loader';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { toPlainText } from '@providers/utils/html';

import type {
  AddonModGlossaryAnswer,
  AddonModGlossaryEntriesAnswer,
  AddonModGlossaryCategoryRecord,
  AddonModGlossaryEntryRecord,
  AddonModGlossaryListedEntry,
  AddonModGlossaryMode,
  AddonModGlossaryRecord,
} from '../server';

type EntryAnswer = { entry: AddonModGlossaryEntryRecord; glossary: AddonModGlossaryRecord; ratinginfo?: any };

/** How many whole entries a download asks for at once. */
const AT_ONCE = 500;

@Injectable({ providedIn: 'root' })
export class AddonModGlossaryProvider {
  static readonly COMPONENT = 'AddonModGlossary';
  /**
   * Also the page size under which findDownloaded looks for the stored first page. Lists read with
   * another count would not be found there.
   */
  static readonly ENTRIES_PER_PAGE = 50;
  /** An entry was sent, or waits on the device. */
  static readonly ADD_ENTRY_EVENT = 'addon_mod_glossary_add_entry' as CoreSiteEvent<{ glossaryId: number }>;

  private readonly filters = inject(CoreFilterHelperProvider);
  private readonly plainTexts = inject(CoreFilterProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  async getGlossary(cmid: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonModGlossaryAnswer> {
    return (await this.sites.getSite(siteId)).read('mod_glossary_get_glossary', { cmid }, preSets);
  }

  async getEntries(
    { id, cmid }: Pick<AddonModGlossaryRecord, 'id' | 'cmid'>,
    mode: AddonModGlossaryMode,
    query: string,
    from: number,
    count: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<{ entries: AddonModGlossaryListedEntry[]; total: number }> {
    const site = await this.sites.getSite(siteId);
    // The language is part of the request because it decides which text of a multilingual concept
    // is sorted.
    const params = { glossaryid: id, mode, query, lang: this.translate.language, from, count };

    return site.readOrFind(
      'mod_glossary_get_entries',
      params,
      preSets,
      () => this.findDownloaded(params, cmid, site),
      from > 0,
    );
  }

  async getEntry(entryId: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<EntryAnswer> {
    const site = await this.sites.getSite(siteId);

    return site.readOrFind('mod_glossary_get_entry', { entryid: entryId }, preSets, () =>
      this.findStored(entryId, site.getId()),
    );
  }

  async getAllCategories(
    cmid: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModGlossaryCategoryRecord[]> {
    return (await this.getGlossary(cmid, siteId, preSets)).categories;
  }

  /** Whether the device knows of an entry with this concept. Only the site knows for certain. */
  async isConceptUsed(glossaryId: number, concept: string, siteId: string): Promise<boolean> {
    const wanted = fold(concept);

    // Without a complete download there is nothing to compare, and the result is false. So false
    // means "not known here", not "free".
    return !!(await this.getStoredEntries(glossaryId, siteId))?.some((entry) => fold(entry.concept) === wanted);
  }

  /** Reads all entries, so that they are there without a connection, in any order. */
  async downloadEntries(
    { id }: AddonModGlossaryRecord,
    siteId: string,
    preSets: CoreSiteWSPreSets,
  ): Promise<AddonModGlossaryEntryRecord[]> {
    const site = await this.sites.getSite(siteId);
    const all: AddonModGlossaryEntryRecord[] = [];
    // Any number above zero will do, to get into the loop; the first answer replaces it.
    let total = 1;
    while (all.length < total) {
      const answer = await site.read('mod_glossary_get_entries', allEntries(id, all.length), preSets);
      // The total may be higher than what the site really hands out, for instance when entries
      // vanish during the download. Without this stop the loop would ask for the same position
      // forever.
      if (!answer.entries.length) {
        break;
      }
      all.push(...(answer.entries as AddonModGlossaryEntryRecord[]));
      total = answer.total;
    }
    // Pages in other orders are older than this download and would be mixed with it later. They go
    // only after the loop, so a download that fails keeps them.
    await site.forgetPages('mod_glossary_get_entries', ({ glossaryid, mode }) => glossaryid === id && mode !== 'all');

    return all;
  }

  async invalidateGlossary(cmid: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    // The entries are invalidated without parameters, so this is not limited to one mode, page or
    // glossary.
    await Promise.all([
      site.invalidate('mod_glossary_get_glossary', { cmid }),
      site.invalidate('mod_glossary_get_entries'),
    ]);
  }

  async invalidateEntry(entryId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_glossary_get_entry', { entryid: entryId });
  }

  /** A part of a list, from a download that has stored all entries. */
  private async findDownloaded(
    params: ServerParams<'mod_glossary_get_entries'> & { mode: AddonModGlossaryMode },
    cmid: number,
    site: CoreSite,
  ): Promise<{ entries: AddonModGlossaryListedEntry[]; total: number } | undefined> {
    const { glossaryid, mode, query, from, count } = params;
    // The parameters of the first page in this order, whichever page is wanted now.
    const page = { ...params, from: 0, count: AddonModGlossaryProvider.ENTRIES_PER_PAGE };
    const whole = await this.getStoredEntries(glossaryid, site.getId());
    // Who asks for more at once has them on the screen, as the site has given them since.
    if (!whole || (!from && count > page.count)) {
      return undefined;
    }
    // The others go on from what the site has said last.
    const first = await site.getStoredAnswer('mod_glossary_get_entries', page);
    // The stored glossary supplies the names and ids for the category order. Without it, only
    // entries that have no category would be listed in that mode.
    const categories = (await site.getStoredAnswer('mod_glossary_get_glossary', { cmid }))?.categories ?? [];
    const sorted = await this.arrange(whole, mode, query, categories, cmid, site.getId());
    // Only in categories an entry stands more than once. Other headings the site may write otherwise.
    const all = goOnWithDownload(
      first && { items: first.entries, canLoadMore: first.entries.length < first.total, total: first.total },
      sorted,
      ({ id, heading }) => (mode === 'category' ? `${id} ${heading}` : id),
    );

    // The page is cut from the joined list and the total is that list's length, so both fit
    // together even when the site's first page is newer than the download.
    return { entries: all.slice(from, from + count), total: all.length };
  }

  private async getStoredEntries(
    glossaryId: number,
    siteId: string,
  ): Promise<AddonModGlossaryEntryRecord[] | undefined> {
    return (await this.getStoredParts(glossaryId, siteId))?.flatMap(
      ({ entries }) => entries as AddonModGlossaryEntryRecord[],
    );
  }

  /** A download, if all of it is there. */
  private async getStoredParts(
    glossaryId: number,
    siteId: string,
  ): Promise<AddonModGlossaryEntriesAnswer[] | undefined> {
    const site = await this.sites.getSite(siteId);
    const parts: AddonModGlossaryEntriesAnswer[] = [];
    // Steps by the number of entries actually received, just as the download did, so that the same
    // positions come up. For 1200 entries these are 0, 500 and 1000.
    for (let from = 0, total = 1; from < total; from += parts.at(-1)!.entries.length) {
      const answer = await site.getStoredAnswer('mod_glossary_get_entries', allEntries(glossaryId, from));
      if (!answer?.entries.length) {
        // An empty answer at the very start means an empty glossary, which is a complete download.
        // A missing part, or an empty one further on, makes the whole download unusable.
        return answer && !from ? [] : undefined;
      }
      parts.push(answer);
      total = answer.total;
    }

    return parts;
  }

  /** In the order that the site would give. */
  private async arrange(
    all: AddonModGlossaryEntryRecord[],
    mode: AddonModGlossaryMode,
    query: string,
    categories: AddonModGlossaryCategoryRecord[],
    cmid: number,
    siteId: string,
  ): Promise<AddonModGlossaryListedEntry[]> {
    const wanted = fold(query);
    const found =
      mode === 'search'
        ? all.filter(({ concept, definition, aliases }) =>
            [concept, definition, ...aliases].some((text) => fold(text).includes(wanted)),
          )
        : all;
    if (mode === 'newest' || mode === 'updated') {
      const time = mode === 'newest' ? 'timecreated' : 'timemodified';

      // Sorts a copy, since outside a search this is still the array that the caller passed in.
      return [...found].sort((a, b) => b[time] - a[time] || b.id - a.id);
    }

    // The author and category orders below start from this one and keep it within each heading, as
    // sorting is stable and filtering does not reorder.
    const sorted = (await this.filters.sortByText(found, ({ concept }) => concept, 'module', cmid, siteId)).map(
      ({ item, letter }) => ({ ...item, heading: mode === 'letter' ? letter : undefined }),
    );
    const { compare } = new Intl.Collator(this.translate.language);
    if (mode === 'author') {
      return sorted
        .map((entry) => ({ ...entry, heading: entry.userfullname }))
        .sort((a, b) => compare(a.heading, b.heading));
    }
    if (mode === 'category') {
      const { plainTexts } = this;
      // Names are compared as plain text, but the heading keeps the name as it is stored.
      const named = [...categories].sort((a, b) => compare(plainTexts.plain(a.name), plainTexts.plain(b.name)));

      // As on the site, an entry is repeated under each of its categories, and those without one
      // come last.
      return [
        ...named.flatMap(({ id, name }) =>
          sorted.filter(({ categoryids }) => categoryids.includes(id)).map((entry) => ({ ...entry, heading: name })),
        ),
        ...sorted.filter(({ categoryids }) => !categoryids.length),
      ];
    }

    return sorted;
  }

  /** An entry that was downloaded with its glossary, and never opened. */
  private async findStored(entryId: number, siteId: string): Promise<EntryAnswer | undefined> {
    const site = await this.sites.getSite(siteId);
    for (const { glossary } of await site.getStoredAnswers('mod_glossary_get_glossary')) {
      // Glossaries without a complete download are passed over. The rating information returned
      // belongs to the whole part, so it can cover up to 500 entries and the caller has to pick
      // the item by id.
      for (const { entries, ratinginfo } of (await this.getStoredParts(glossary.id, siteId)) ?? []) {
        const entry = entries.find(({ id }) => id === entryId);
        if (entry) {
          return { entry: entry as AddonModGlossaryEntryRecord, glossary, ratinginfo };
        }
      }
    }

    return undefined;
  }
}

/**
 * Shared by the download and the lookup, which must use equal parameters. The language stays empty
 * because the entries come in stored order, which no language changes.
 */
function allEntries(glossaryid: number, from: number) {
  return { glossaryid, mode: 'all', query: '', lang: '', from, count: AT_ONCE } as const;
}

/** Texts are the same when only their case or accents differ. */
function fold(text: string): string {
  // Normalizing has to come before the marks are removed, since only then are accents separate
  // characters: "Éclair " becomes "eclair".
  return toPlainText(text).normalize('NFD').replace(/\p{M}/gu, '').trim().toLowerCase();
}
