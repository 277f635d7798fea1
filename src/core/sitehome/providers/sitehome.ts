import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreCourseHelperProvider } from '@core/course/providers/helper';
import type { CoreCourseModuleRecord, CoreCourseSectionRecord } from '@core/course/server';
import { CoreCoursesProvider } from '@core/courses/providers/courses';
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

  /** Whether the front page has anything to show. */
  async isAvailable(): Promise<boolean> {
    const site = await this.sites.getSite();
    if (site.isFeatureDisabled('CoreMainMenuDelegate_CoreSiteHome')) {
      return false;
    }
    // The dashboard waits for the answer, so that what was known last time has to do.
    const preSets = { acceptStale: true };
    const [items, section] = await Promise.all([
      this.getItems(preSets).catch(() => []),
      this.getFrontPageSection(preSets).catch(() => undefined),
    ]);

    return items.length > 0 || !!section?.hasContent;
  }

  /** Names of the lines that the front page lists below its section, in order. */
  async getItems(preSets: CoreSiteWSPreSets = {}): Promise<string[]> {
    const { items, newsforumid } = await this.readItems(preSets);

    return items.filter((item) => (item === 'news' ? !!newsforumid : this.isLinkOffered(item)));
  }

  /** Whether the site lets the user go where a line of the front page leads. */
  isLinkOffered(item: string): boolean {
    switch (item) {
      case 'all-course-list':
      case 'categories':
        return true;
      case 'course-search':
        return !this.courses.isSearchCoursesDisabledInSite();
      case 'enrolled-course-list':
        return !this.courses.isMyCoursesDisabledInSite();
      default:
        return false;
    }
  }

  getFrontPageSection(preSets?: CoreSiteWSPreSets): Promise<CoreCourseSectionRecord | undefined> {
    return this.getSection(FRONT_PAGE_SECTION, preSets);
  }

  getMenuSection(preSets?: CoreSiteWSPreSets): Promise<CoreCourseSectionRecord | undefined> {
    return this.getSection(MENU_SECTION, preSets);
  }

  /** The activity that holds the site's news. */
  async getNewsForum(): Promise<CoreCourseModuleRecord | undefined> {
    const preSets = { acceptStale: true };
    const { newsforumid } = await this.readItems(preSets);
    if (!newsforumid) {
      return undefined;
    }
    const sections = await this.getSections(preSets);

    return sections
      .flatMap(({ modules }) => modules)
      .find(({ modname, instance }) => modname === 'forum' && instance === newsforumid);
  }

  async invalidate(): Promise<void> {
    const site = await this.sites.getSite();
    await Promise.all([
      site.invalidate('core_sitehome_get_items'),
      this.course.invalidateSections(site.getSiteHomeId(), site.getId()),
    ]);
  }

  private async readItems(preSets: CoreSiteWSPreSets): Promise<CoreSiteHomeItemsRecord> {
    const site = await this.sites.getSite();

    return site.wsAvailable('core_sitehome_get_items')
      ? site.read('core_sitehome_get_items', {}, preSets)
      : { items: [] };
  }

  private async getSection(number: number, preSets?: CoreSiteWSPreSets): Promise<CoreCourseSectionRecord | undefined> {
    return (await this.getSections(preSets)).find((candidate) => candidate.section === number);
  }

  private async getSections(preSets?: CoreSiteWSPreSets): Promise<CoreCourseSectionRecord[]> {
    const siteHomeId = this.sites.getCurrentSiteHomeId();
    const sections = await this.course.getSections(siteHomeId, false, true, undefined, preSets);
    this.courseHelper.addHandlerDataForModules(sections, siteHomeId);

    return sections;
  }
}
