import { Injectable, inject } from '@angular/core';

import { isRefusal } from '@classes/errors';
import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonModBookChapterText, AddonModBookRecord } from '../server';

/** Chapters come with their neighbours, so that the next page is there when it is turned. */
const TOGETHER = 10;
/** Stands for all chapters in what is stored. */
const DOWNLOADED: number[] = [];

@Injectable({ providedIn: 'root' })
export class AddonModBookProvider {
  static readonly COMPONENT = 'AddonModBook';

  private readonly sites = inject(CoreSitesProvider);

  async getBook(moduleId: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonModBookRecord> {
    return (await (await this.sites.getSite(siteId)).read('mod_book_get_book', { cmid: moduleId }, preSets)).book;
  }

  /** The text of a chapter; nothing when the site has removed it since the list was read. */
  async getChapterContent(
    { cmid, chapters }: AddonModBookRecord,
    chapterId: number,
    siteId = this.sites.getCurrentSiteId(),
    preSets: CoreSiteWSPreSets = {},
  ): Promise<string | undefined> {
    const start = Math.floor(chapters.findIndex(({ id }) => id === chapterId) / TOGETHER) * TOGETHER;
    const find = (texts: AddonModBookChapterText[]): string | undefined =>
      texts.find(({ id }) => id === chapterId)?.content;
    try {
      return find(await this.getTexts(cmid, idsFrom({ chapters }, start), siteId, preSets));
    } catch (error) {
      // Where the list has changed since the download, other chapters stand together now.
      const downloaded = isRefusal(error)
        ? undefined
        : await this.getTexts(cmid, DOWNLOADED, siteId, { lastKnown: true, saveToCache: false })
            .then(find)
            .catch(() => undefined);
      if (downloaded === undefined) {
        throw error;
      }

      return downloaded;
    }
  }

  /** Reads the whole book, which then is there in any order. */
  async downloadTexts(
    book: AddonModBookRecord,
    siteId = this.sites.getCurrentSiteId(),
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModBookChapterText[]> {
    const texts: AddonModBookChapterText[] = [];
    for (let start = 0; start < book.chapters.length; start += TOGETHER) {
      texts.push(...(await this.getTexts(book.cmid, idsFrom(book, start), siteId, preSets)));
    }
    const site = await this.sites.getSite(siteId);
    await site.storeInWsCache(
      'mod_book_get_chapters',
      { cmid: book.cmid, chapterids: DOWNLOADED },
      { chapters: texts },
    );

    return texts;
  }

  async invalidateBook(moduleId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all([
      site.invalidate('mod_book_get_book', { cmid: moduleId }),
      site.invalidate('mod_book_get_chapters', { cmid: moduleId }),
    ]);
  }

  private async getTexts(
    cmid: number,
    chapterids: number[],
    siteId: string | undefined,
    preSets: CoreSiteWSPreSets,
  ): Promise<AddonModBookChapterText[]> {
    const site = await this.sites.getSite(siteId);

    return (await site.read('mod_book_get_chapters', { cmid, chapterids }, preSets)).chapters;
  }
}

function idsFrom({ chapters }: Pick<AddonModBookRecord, 'chapters'>, start: number): number[] {
  return chapters.slice(start, start + TOGETHER).map(({ id }) => id);
}
