import { Injectable, type Type, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import type { CoreBlockRecord } from '@core/block/server';
import { CoreSitesProvider } from '@providers/sites';

/** What the dashboard calls of the site home that it shows. Its component takes the input `downloadEnabled`. */
export interface CoreDashboardSiteHome {
  dataLoaded: boolean;
  /** Loads the content again and then completes the pull-to-refresh control. */
  doRefresh(refresher?: { complete(): void }): unknown;
}

/** The host of one block. It takes the inputs `block`, `contextLevel`, `instanceId` and `extraData`. */
export interface CoreDashboardBlockHost {
  /** Loads the block again; ends when that has ended, whatever the outcome. */
  doRefresh?(): Promise<unknown>;
}

/**
 * The user's dashboard. The features that show a site home and blocks name their components here when they are
 * constructed; without them the dashboard page shows the user's courses.
 */
@Injectable({ providedIn: 'root' })
export class CoreCoursesDashboardProvider {
  siteHome?: { isAvailable(): Promise<boolean>; component(): Promise<Type<CoreDashboardSiteHome>> };
  blockHost?: { component(): Promise<Type<CoreDashboardBlockHost>> };

  private readonly sites = inject(CoreSitesProvider);

  registerSiteHome(siteHome: CoreCoursesDashboardProvider['siteHome']): void {
    this.siteHome = siteHome;
  }

  registerBlockHost(blockHost: CoreCoursesDashboardProvider['blockHost']): void {
    this.blockHost = blockHost;
  }

  /** A site that wants none lists it among the features that it disables; the user's courses stand in for it. */
  isDisabledInSite(site = this.sites.getCurrentSite()): boolean {
    return !!site?.isFeatureDisabled('CoreCourses_dashboard');
  }

  /** Whether the site keeps a dashboard for each user. */
  hasDashboardBlocks(site = this.sites.getCurrentSite()): boolean {
    return !!site?.wsAvailable('core_courses_get_dashboard_blocks');
  }

  async getDashboardBlocks(siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<CoreBlockRecord[]> {
    const site = await this.sites.getSite(siteId);

    return (await site.read('core_courses_get_dashboard_blocks', {}, preSets)).blocks;
  }

  async invalidateDashboardBlocks(siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_courses_get_dashboard_blocks');
  }
}
