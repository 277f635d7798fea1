import { Injectable, inject } from '@angular/core';

import { CoreCourseHelperProvider } from '@core/course/providers/helper';
import { CoreCourseProvider } from '@core/course/providers/course';
import type { CoreCourseModuleRecord, CoreCourseSectionRecord } from '@core/course/server';
import { CoreSitesProvider } from '@providers/sites';

import type { CoreSiteHomeItemsRecord } from '../server';

const ITEMS_KEY = 'CoreSiteHome:items';
/** The sections of the site home: its menu, and what its front page shows. */
const MENU_SECTION = 0;
const FRONT_PAGE_SECTION = 1;

/** Knows the front page of the current site. */
@Injectable({ providedIn: 'root' })
export class CoreSiteHomeProvider {
  private readonly course = inject(CoreCourseProvider);
  private readonly courseHelper = inject(CoreCourseHelperProvider);
  private readonly sites = inject(CoreSitesProvider);

  /** Whether the front page has anything to show. */
  async isAvailable(): Promise<boolean> {
    const site = await this.sites.getSite();
    if (site.isFeatureDisabled('CoreMainMenuDelegate_CoreSiteHome')) {
      return false;
    }
    const [items, section] = await Promise.all([
      this.getItems().catch(() => ({ items: [] })),
      this.getFrontPageSection().catch(() => undefined),
    ]);

    return items.items.length > 0 || !!section?.hasContent;
  }

  async getItems(): Promise<CoreSiteHomeItemsRecord> {
    const site = await this.sites.getSite();

    return site.wsAvailable('core_sitehome_get_items')
      ? site.read('core_sitehome_get_items', {}, { cacheKey: ITEMS_KEY })
      : { items: [] };
  }

  getFrontPageSection(): Promise<CoreCourseSectionRecord | undefined> {
    return this.getSection(FRONT_PAGE_SECTION);
  }

  getMenuSection(): Promise<CoreCourseSectionRecord | undefined> {
    return this.getSection(MENU_SECTION);
  }

  /** The activity that holds the site's news. */
  async getNewsForum(): Promise<CoreCourseModuleRecord | undefined> {
    const { newsforumid } = await this.getItems();
    if (!newsforumid) {
      return undefined;
    }
    const sections = await this.getSections();

    return sections
      .flatMap(({ modules }) => modules)
      .find(({ modname, instance }) => modname === 'forum' && instance === newsforumid);
  }

  async invalidate(): Promise<void> {
    const site = await this.sites.getSite();
    await Promise.all([
      site.invalidateWsCacheForKey(ITEMS_KEY),
      this.course.invalidateSections(site.getSiteHomeId(), site.getId()),
    ]);
  }

  private async getSection(number: number): Promise<CoreCourseSectionRecord | undefined> {
    const section = (await this.getSections()).find((candidate) => candidate.section === number);

    return section && { ...section, hasContent: !!section.summary || section.modules.length > 0 };
  }

  private async getSections(): Promise<CoreCourseSectionRecord[]> {
    const siteHomeId = this.sites.getCurrentSiteHomeId();
    const sections = await this.course.getSections(siteHomeId, false, true);
    this.courseHelper.addHandlerDataForModules(sections, siteHomeId);

    return sections;
  }
}
