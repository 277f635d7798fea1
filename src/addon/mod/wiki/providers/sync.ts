/*
 * Sends pages written offline to the site, as a new page or as an edit, and stores what the site
 * answers. Both ways of sending end in `take`, so the stored page and list match the answer before
 * it is passed on.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import type { AddonModWikiPageContents } from '../server';
import { AddonModWikiOfflineProvider, type AddonModWikiWork } from './offline';
import { AddonModWikiProvider } from './wiki';

/**
 * The second group is the content of the first heading, which may span lines; `<h2>Week 1</h2>`
 * gives "Week 1".
 */
const HEADING = /<h([1-6])\b[^>]*>(.*?)<\/h\1>/is;

interface Answer {
  page: AddonModWikiPageContents;
}

@Injectable({ providedIn: 'root' })
export class AddonModWikiSyncProvider extends CoreSyncBaseProvider<AddonModWikiWork> {
  protected readonly offline = inject(AddonModWikiOfflineProvider);
  private readonly wikis = inject(AddonModWikiProvider);

  async send(work: AddonModWikiWork, sending: CoreOfflineSending): Promise<Answer> {
    const { pageid, wikiid, groupid, userid, title, content } = work;

    return this.take(
      await (pageid
        ? this.edit(work, sending)
        : sending.write('mod_wiki_new_page', { wikiid, groupid, userid, title, content })),
      sending,
    );
  }

  /**
   * Names no section, so the content replaces the whole page, whose id is known only from the
   * earlier answer.
   */
  override async sendChange({ content }: AddonModWikiWork, { page }: Answer, sending: CoreOfflineSending) {
    return this.take(await sending.write('mod_wiki_edit_page', { pageid: page.id, content }), sending);
  }

  describe = ({ title, content, cmid }: AddonModWikiWork): CoreOfflineDescription => ({
    name: title,
    text: content,
    link: `/module?id=${cmid}`,
  });

  /** A section is known by its heading, which its writer may have changed the last time. */
  private edit({ pageid, section, content }: AddonModWikiWork, { write, begun }: CoreOfflineSending): Promise<Answer> {
    // Without an earlier text there is no heading, and a failed edit isn't tried again.
    const heading = HEADING.exec((begun as AddonModWikiWork | undefined)?.content ?? '')?.[2].trim();

    return write('mod_wiki_edit_page', { pageid: pageid!, section, content }).catch((error) => {
      // Only a missing section with a different earlier heading allows a second try; other errors
      // go on to the caller unchanged.
      if (!section || !heading || heading === section || error?.errorcode !== 'sectiongone') {
        throw error;
      }

      return write('mod_wiki_edit_page', { pageid: pageid!, section: heading, content });
    });
  }

  private async take(answer: Answer, { site }: CoreOfflineSending): Promise<Answer> {
    await this.wikis.takePage(site, answer.page);
    // A subwiki begins with its first page.
    if (answer.page.firstpage) {
      // The stored wiki still lists the subwiki as having no page. The answer has no `cmid` to
      // name that entry, so none is given.
      await site.invalidate('mod_wiki_get_wiki');
    }

    return answer;
  }
}
