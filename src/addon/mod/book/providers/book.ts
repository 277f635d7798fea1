import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonModBookChapterText, AddonModBookRecord } from '../server';

/** Chapters come with their neighbours, so that the next page is there when it is turned. */
const TOGETHER = 10;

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
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<string | undefined> {
    const start = Math.floor(chapters.findIndex(({ id }) => id === chapterId) / TOGETHER) * TOGETHER;
    const texts = await this.getTexts(cmid, idsFrom({ chapters }, start), siteId, preSets);

    return texts.find(({ id }) => id === chapterId)?.content;
  }

  async getAllTexts(
    book: AddonModBookRecord,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModBookChapterText[]> {
    const texts: AddonModBookChapterText[] = [];
    for (let start = 0; start < book.chapters.length; start += TOGETHER) {
      texts.push(...(await this.getTexts(book.cmid, idsFrom(book, start), siteId, preSets)));
    }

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
