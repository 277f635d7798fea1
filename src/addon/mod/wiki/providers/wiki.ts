import { Injectable, inject } from '@angular/core';

import type { CoreSite, CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';
import { toPlainText } from '@providers/utils/html';

import type { AddonModWikiPageContents, AddonModWikiPlace, AddonModWikiRecord, AddonModWikiSitePage } from '../server';

/** As many pages as the site gives at once. */
const AT_ONCE = 50;

@Injectable({ providedIn: 'root' })
export class AddonModWikiProvider {
  static readonly COMPONENT = 'AddonModWiki';
  /** How often somebody who writes says so to the site, in milliseconds. */
  static readonly RENEW_LOCK_TIME = 30000;

  private readonly sites = inject(CoreSitesProvider);

  async getWiki(cmid: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonModWikiRecord> {
    return (await this.sites.getSite(siteId)).read('mod_wiki_get_wiki', { cmid }, preSets);
  }

  async getPages(
    place: AddonModWikiPlace,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModWikiSitePage[]> {
    return (await (await this.sites.getSite(siteId)).read('mod_wiki_get_pages', place, preSets)).pages;
  }

  async getPageContents(
    pageId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModWikiPageContents> {
    const site = await this.sites.getSite(siteId);

    return (await site.read('mod_wiki_get_page_contents', { pageid: pageId }, preSets)).page;
  }

  /** Reads pages for the time without a connection, those that the device doesn't have in this very version. */
  async downloadPages(wanted: AddonModWikiSitePage[], siteId: string): Promise<AddonModWikiPageContents[]> {
    const site = await this.sites.getSite(siteId);
    const pages: AddonModWikiPageContents[] = [];
    const ids: number[] = [];
    for (const { id, version } of wanted) {
      const known = await site.getStoredAnswer('mod_wiki_get_page_contents', { pageid: id });
      if (known && known.page.version === version) {
        pages.push(known.page);
      } else {
        ids.push(id);
      }
    }
    for (let from = 0; from < ids.length; from += AT_ONCE) {
      const answer = await site.call('mod_wiki_get_pages_contents', { pageids: ids.slice(from, from + AT_ONCE) });
      for (const page of answer.pages) {
        await site.storeInWsCache('mod_wiki_get_page_contents', { pageid: page.id }, { page });
      }
      pages.push(...answer.pages);
    }

    return pages;
  }

  /**
   * The source of a page or of one section, for whoever begins to write.
   *
   * @param lockOnly The user is writing already, and keeps the others away.
   */
  async getPageForEditing(
    pageId: number,
    section?: string,
    lockOnly = false,
    siteId?: string,
    timeout?: number,
  ): Promise<{ title: string; content?: string; version: number }> {
    const site = await this.sites.getSite(siteId);

    return site.call('mod_wiki_get_page_for_editing', { pageid: pageId, section, lockonly: lockOnly }, { timeout });
  }

  async invalidateWiki(cmid: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all([
      site.invalidate('mod_wiki_get_wiki', { cmid }),
      site.invalidate('mod_wiki_get_pages'),
      site.invalidate('mod_wiki_get_page_contents'),
    ]);
  }

  /** The device has what the site has now, without asking again. */
  async takePage(site: CoreSite, page: AddonModWikiPageContents): Promise<void> {
    const { wikiid, groupid, userid, id, title, firstpage, version } = page;
    await site.storeInWsCache('mod_wiki_get_page_contents', { pageid: id }, { page });
    await site.amendWsCache('mod_wiki_get_pages', { wikiid, groupid, userid }, ({ pages }) => {
      const known = pages.find((other) => other.id === id);
      if (known) {
        known.version = version;
      } else {
        pages.push({ id, title, firstpage, version });
      }
    });
  }
}

/** Whether two titles are the same to a reader: as somebody has typed it, or as the site gives it, which is markup. */
export function isSameTitle(title: string, other: string): boolean {
  const [words, otherWords] = [title, other].map((text) => [text.trim(), toPlainText(text).trim()]);

  return words.some((text) => otherWords.includes(text));
}
