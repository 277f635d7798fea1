import { Injectable, type Type, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import type { CoreBlockRecord } from '@core/block/server';
import { CoreFeaturesProvider } from '@providers/features';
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

/** What other features show on the dashboard. Without them it lists the user's courses. */
export interface CoreDashboardParts {
  siteHome?: { isAvailable(onNewer: () => void): Promise<boolean>; component(): Promise<Type<CoreDashboardSiteHome>> };
  blockHost?: { component(): Promise<Type<CoreDashboardBlockHost>> };
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreCoursesDashboardProvider: CoreDashboardParts;
  }
}

/** The user's dashboard. */
@Injectable({ providedIn: 'root' })
export class CoreCoursesDashboardProvider {
  private readonly parts: CoreDashboardParts = Object.assign(
    {},
    ...inject(CoreFeaturesProvider).makeHandlers('CoreCoursesDashboardProvider'),
  );
  readonly siteHome = this.parts.siteHome;
  readonly blockHost = this.parts.blockHost;

  private readonly sites = inject(CoreSitesProvider);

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
