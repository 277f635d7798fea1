import { Injectable, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreConstants } from '@core/constants';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';

import type { AddonBadgesIssuedBadgeRecord } from '../server';

/** Gives the badges that users have got. */
@Injectable({ providedIn: 'root' })
export class AddonBadgesProvider {
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** @param courseId 0: the badges of the site. */
  async getIssuedBadges(
    courseId: number,
    userId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonBadgesIssuedBadgeRecord[]> {
    const site = await this.sites.getSite(siteId);
    const { badges } = await site.read(
      'core_badges_get_user_badges',
      { userid: userId, courseid: courseId },
      // Whoever has just earned one looks for it at once.
      preSets,
    );

    return badges;
  }

  /** Rejects when the user has no such badge. */
  async getIssuedBadge(
    courseId: number,
    userId: number,
    badgeHash: string,
    siteId?: string,
    preSets?: CoreSiteWSPreSets,
  ): Promise<AddonBadgesIssuedBadgeRecord> {
    const badges = await this.getIssuedBadges(courseId, userId, siteId, preSets);
    const badge = badges.find(({ uniquehash }) => uniquehash === badgeHash);
    if (!badge) {
      throw new CoreError(this.translate.instant('addon.badges.badgenotfound'));
    }

    return badge;
  }

  async invalidateIssuedBadges(courseId: number, userId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.invalidate('core_badges_get_user_badges', { userid: userId, courseid: courseId });
  }

  /**
   * Keeps the picture of a badge that the user has seen, over mobile data too: it is small, and people show their badges
   * where there is no connection.
   */
  async keepPicture({ badgeurl }: AddonBadgesIssuedBadgeRecord, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    if (badgeurl && site.containsUrl(badgeurl)) {
      const state = await this.filepool.getFileStateByUrl(site.getId(), badgeurl);
      if (state === CoreConstants.NOT_DOWNLOADED) {
        await this.filepool.addToQueueByUrl(site.getId(), badgeurl, 'AddonBadges');
      }
    }
  }
}
