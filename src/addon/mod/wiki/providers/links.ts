import { Injectable, inject } from '@angular/core';

import { isRefusal } from '@classes/errors';
import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreCourseProvider } from '@core/course/providers/course';
import type { CoreContentLinksAction } from '@providers/content-links/delegate';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import type { CoreNavController } from '@providers/nav/nav-controller';
import { CoreDomUtilsProvider, type CoreLoadingHandle } from '@providers/utils/dom';

import type { AddonModWikiPageRecord, AddonModWikiPlace } from '../server';
import { AddonModWikiProvider, isSameTitle } from './wiki';

/** How long a writer waits for the site to say that somebody has written the page already, in milliseconds. */
const PATIENCE = 2000;

/** Opens addresses of wikis: pages, their editors, and those of pages that nobody has written yet. */
@Injectable({ providedIn: 'root' })
export class AddonModWikiLinksProvider {
  private readonly course = inject(CoreCourseProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly helper = inject(CoreContentLinksHelperProvider);
  private readonly wikis = inject(AddonModWikiProvider);
  private loading?: CoreLoadingHandle;

  /** Opens what the address leads to. Only the site may know that, so the user sees that something is going on. */
  async open(path: string, params: Record<string, string>, siteId: string, navCtrl?: CoreNavController): Promise<void> {
    // A second tap can come before the dialog keeps taps away.
    if (this.loading && !this.loading.isAbandoned) {
      return;
    }
    const loading = (this.loading = this.domUtils.showModalLoading());
    try {
      const { action } = await this.findPage(path, params, siteId);
      loading.throwIfAbandoned();
      await action(siteId, navCtrl);
    } catch (error) {
      // Whoever didn't wait is doing something else when a silent site is given up.
      if (!loading.isAbandoned) {
        this.domUtils.showErrorModalDefault(error, 'core.course.erroropenmodule', true);
      }
    } finally {
      loading.dismiss();
      this.loading = this.loading === loading ? undefined : this.loading;
    }
  }

  private async findPage(
    path: string,
    params: Record<string, string>,
    siteId: string,
  ): Promise<CoreContentLinksAction> {
    if (path === '/wiki/create') {
      const subwiki = {
        wikiid: Number(params['wikiid']),
        groupid: Number(params['groupid']),
        userid: Number(params['userid']),
      };
      const [place, written] = await Promise.all([
        this.locate(subwiki, siteId),
        this.findWritten(params['title'], subwiki, siteId),
      ]);

      return written
        ? this.helper.pageAction('AddonModWikiIndexPage', { ...place, pageId: written.id, pageTitle: written.title })
        : this.helper.pageAction('AddonModWikiEditPage', { ...place, pageTitle: params['title'] });
    }
    const page = await this.wikis.getPageContents(Number(params['id']), siteId, { lastKnown: true });
    const place = { ...(await this.locate(page, siteId)), pageId: page.id, pageTitle: page.title };

    return path === '/wiki/edit'
      ? this.helper.pageAction('AddonModWikiEditPage', { ...place, section: params['section'] })
      : this.helper.pageAction('AddonModWikiIndexPage', place);
  }

  /** Somebody may have been quicker than the text with the link, and than the stored list of pages. */
  private async findWritten(
    title: string,
    subwiki: AddonModWikiPlace,
    siteId: string,
  ): Promise<AddonModWikiPageRecord | undefined> {
    const find = async (preSets: CoreSiteWSPreSets): Promise<AddonModWikiPageRecord | undefined> =>
      (await this.wikis.getPages(subwiki, siteId, preSets)).find((page) => isSameTitle(page.title, title));
    const found = find({ lastKnown: true })
      .then((page) => page ?? find({ getFromCache: false }))
      .catch((error) => {
        if (isRefusal(error)) {
          throw error;
        }

        return undefined;
      });

    return Promise.race([found, new Promise<undefined>((resolve) => setTimeout(resolve, PATIENCE))]);
  }

  private async locate({ wikiid, groupid, userid }: AddonModWikiPlace, siteId: string) {
    const module = await this.course.getModuleBasicInfoByInstance(wikiid, 'wiki', siteId, { lastKnown: true });

    return { module, courseId: module.course, wikiId: wikiid, groupId: groupid, userId: userid };
  }
}
