import { Injectable, inject, signal } from '@angular/core';
import { Subject } from 'rxjs';

import { comparableUrl } from '@classes/site';
import { CoreConfigProvider } from '@providers/config';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { untilNobodyTypes } from '@providers/utils/typing';

const ANSWERS = 'site_programs';

/**
 * Whether what a site brings itself may run. Its code reaches whatever the application has stored, so where there are
 * accounts of several sites, the user decides for each site.
 */
@Injectable({ providedIn: 'root' })
export class CoreSitePluginsPermissionProvider {
  private readonly config = inject(CoreConfigProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** Of the current site; nothing while nobody has answered. Another account begins with a new start. */
  readonly isAllowed = signal<boolean | undefined>(undefined);
  /** Emits the account when the programs of the current site may run from now on. */
  readonly allowed = new Subject<string>();

  private readonly asking = new Map<string, Promise<boolean>>();

  /** What counts for an account: the answer of the user, or yes where no other site has anything to lose. */
  async find(siteId: string): Promise<boolean | undefined> {
    const [answers, urls, siteUrl] = await Promise.all([this.read(), this.getUrls(), this.getUrl(siteId)]);

    return answers[siteUrl] ?? (urls.size > 1 ? undefined : true);
  }

  /** Whether there is something to decide: without accounts of other sites there isn't, unless the user has once. */
  async isAsked(siteId: string): Promise<boolean> {
    const site = await this.sites.getSite(siteId);
    if (!site.wsAvailable('tool_mobile_get_plugins')) {
      return false;
    }
    const [answers, urls] = await Promise.all([this.read(), this.getUrls()]);

    return comparableUrl(site.getURL()) in answers || urls.size > 1;
  }

  async load(siteId: string): Promise<void> {
    const isAllowed = await this.find(siteId);
    if (siteId === this.sites.getCurrentSiteId()) {
      this.isAllowed.set(isAllowed);
    }
  }

  /** Asks the user once. Whoever wants to know meanwhile waits for the same answer. */
  async ask(siteId = this.sites.getCurrentSiteId()): Promise<boolean> {
    await this.load(siteId);

    return this.isAllowed() ?? this.askAgain(siteId);
  }

  /** The user wants to decide anew. */
  askAgain(siteId = this.sites.getCurrentSiteId()): Promise<boolean> {
    const asking = this.asking.get(siteId) ?? this.showQuestion(siteId).finally(() => this.asking.delete(siteId));
    this.asking.set(siteId, asking);

    return asking;
  }

  /** What runs already can't be taken out: after a "no" the application begins anew. */
  async answer(isAllowed: boolean, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    const wasAllowed = this.isAllowed();
    const answers = { ...(await this.read()), [await this.getUrl(siteId)]: isAllowed };
    await this.config.set(ANSWERS, JSON.stringify(answers));
    if (siteId !== this.sites.getCurrentSiteId()) {
      return;
    }
    if (wasAllowed && !isAllowed) {
      await this.sites.logout({ siteId });
    } else {
      await this.follow(siteId);
    }
  }

  /**
   * An account has been deleted: with the last one of a site goes the answer, and the others may be alone now.
   *
   * @param siteId The account that is open.
   */
  async accountDeleted(siteId = this.sites.getCurrentSiteId()): Promise<void> {
    const urls = await this.getUrls();
    const answers = Object.entries(await this.read());
    const left = answers.filter(([siteUrl]) => urls.has(siteUrl));
    if (left.length < answers.length) {
      await this.config.set(ANSWERS, JSON.stringify(Object.fromEntries(left)));
    }
    if (siteId) {
      await this.follow(siteId);
    }
  }

  /** The site as people know it: a site may call itself like another one. */
  getSiteName(site = this.sites.getCurrentSite()): string {
    const address = site?.getURL().replace(/^https?:\/\//i, '') ?? '';

    // Addresses run from left to right in every language.
    return `\u2066${address}\u2069`;
  }

  /** Something has changed while the user is there. */
  private async follow(siteId: string): Promise<void> {
    const wasAllowed = this.isAllowed();
    await this.load(siteId);
    if (this.isAllowed() && !wasAllowed) {
      this.allowed.next(siteId);
    }
  }

  private async showQuestion(siteId: string): Promise<boolean> {
    const $a = this.getSiteName(await this.sites.getSite(siteId));
    const text = (key: string): string => this.translate.instant(`core.siteplugins.${key}`, { $a });
    await untilNobodyTypes();
    if (siteId !== this.sites.getCurrentSiteId()) {
      return false;
    }
    const isAllowed = await this.domUtils
      .showConfirm(text('allowtext'), text('allowtitle'), text('allow'), text('dontallow'), true)
      .then(
        () => true,
        () => false,
      );
    await this.answer(isAllowed, siteId);

    return isAllowed;
  }

  private async read(): Promise<Record<string, boolean>> {
    return JSON.parse(await this.config.get<string>(ANSWERS, '{}'));
  }

  private async getUrl(siteId: string): Promise<string> {
    return comparableUrl((await this.sites.getSite(siteId)).getURL());
  }

  private async getUrls(): Promise<Set<string>> {
    return new Set((await this.sites.getSortedSites()).map(({ siteUrl }) => comparableUrl(siteUrl)));
  }
}
