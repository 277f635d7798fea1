import { Injectable, inject } from '@angular/core';

import type { CoreSite, CoreSiteWSPreSets } from '@classes/site';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreCourseHelperProvider } from '@core/course/providers/helper';
import type { CoreCourseModuleRecord, CoreCourseSectionRecord } from '@core/course/server';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreSitesProvider } from '@providers/sites';

import type { CoreSiteHomeItemsRecord } from '../server';

/** The sections of the site home: its menu, and what its front page shows. */
const MENU_SECTION = 0;
const FRONT_PAGE_SECTION = 1;

/** Knows the front page of the current site. */
@Injectable({ providedIn: 'root' })
export class CoreSiteHomeProvider {
  private readonly course = inject(CoreCourseProvider);
  private readonly courseHelper = inject(CoreCourseHelperProvider);
  private readonly courses = inject(CoreCoursesProvider);
  private readonly sites = inject(CoreSitesProvider);

  /**
   * Whether the front page has anything to show.
   *
   * @param onNewer The dashboard waits for this, so that what was known last time has to do. Called when that has changed.
   */
  async isAvailable(onNewer?: () => void, siteId?: string): Promise<boolean> {
    const site = await this.sites.getSite(siteId);
    if (site.isFeatureDisabled('CoreMainMenuDelegate_CoreSiteHome')) {
      return false;
    }
    const preSets = { onNewer };
    const [items, section] = await Promise.all([
      this.getItems(site.getId(), preSets).catch(() => []),
      this.getFrontPageSection(site.getId(), preSets).catch(() => undefined),
    ]);

    return items.length > 0 || !!section?.hasContent;
  }

  /** Names of the lines that the front page lists below its section, in order. */
  async getItems(siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<string[]> {
    const site = await this.sites.getSite(siteId);
    const { items, newsforumid } = await this.readItems(site, preSets);

    return items.filter((item) => (item === 'news' ? !!newsforumid : this.isLinkOffered(item, site)));
  }

  /** Whether the site lets the user go where a line of the front page leads. */
  isLinkOffered(item: string, site = this.sites.getCurrentSite()): boolean {
    switch (item) {
      case 'all-course-list':
      case 'categories':
        return true;
      case 'course-search':
        return !this.courses.isSearchCoursesDisabledInSite(site);
      case 'enrolled-course-list':
        return !this.courses.isMyCoursesDisabledInSite(site);
      default:
        return false;
    }
  }

  getFrontPageSection(siteId?: string, preSets?: CoreSiteWSPreSets): Promise<CoreCourseSectionRecord | undefined> {
    return this.getSection(FRONT_PAGE_SECTION, siteId, preSets);
  }

  getMenuSection(siteId?: string, preSets?: CoreSiteWSPreSets): Promise<CoreCourseSectionRecord | undefined> {
    return this.getSection(MENU_SECTION, siteId, preSets);
  }

  /** The activity that holds the site's news. */
  async getNewsForum(siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<CoreCourseModuleRecord | undefined> {
    const site = await this.sites.getSite(siteId);
    const { newsforumid } = await this.readItems(site, preSets);
    if (!newsforumid) {
      return undefined;
    }
    const sections = await this.getSections(site.getId(), preSets);

    return sections
      .flatMap(({ modules }) => modules)
      .find(({ modname, instance }) => modname === 'forum' && instance === newsforumid);
  }

  async invalidate(siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all([
      site.invalidate('core_sitehome_get_items'),
      this.course.invalidateSections(site.getSiteHomeId(), site.getId()),
    ]);
  }

  private async readItems(site: CoreSite, preSets: CoreSiteWSPreSets): Promise<CoreSiteHomeItemsRecord> {
    return site.wsAvailable('core_sitehome_get_items')
      ? site.read('core_sitehome_get_items', {}, preSets)
      : { items: [] };
  }

  private async getSection(
    number: number,
    siteId?: string,
    preSets?: CoreSiteWSPreSets,
  ): Promise<CoreCourseSectionRecord | undefined> {
    return (await this.getSections(siteId, preSets)).find((candidate) => candidate.section === number);
  }

  private async getSections(siteId?: string, preSets?: CoreSiteWSPreSets): Promise<CoreCourseSectionRecord[]> {
    const site = await this.sites.getSite(siteId);
    const siteHomeId = site.getSiteHomeId();
    const sections = await this.course.getSections(siteHomeId, false, true, site.getId(), preSets);
    await this.courseHelper.handlersLoaded();
    this.courseHelper.addHandlerDataForModules(sections, siteHomeId, site.getId());

    return sections;
  }
}
