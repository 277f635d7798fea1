import { Injectable, inject } from '@angular/core';

import { CoreUserProvider } from '@core/user/providers/user';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import { CoreRatingOfflineProvider, type CoreRatingWork } from './offline';
import { CoreRatingProvider } from './rating';

/** Sends ratings. */
@Injectable({ providedIn: 'root' })
export class CoreRatingSyncProvider extends CoreSyncBaseProvider<CoreRatingWork, string> {
  protected readonly offline = inject(CoreRatingOfflineProvider);
  private readonly ratings = inject(CoreRatingProvider);
  private readonly users = inject(CoreUserProvider);

  async send(work: CoreRatingWork, { site, write }: CoreOfflineSending): Promise<void> {
    const { itemsetid: _, courseid: __, userid: ___, ...rating } = work;
    const { item } = await write('core_rating_rate_item', rating);
    await this.ratings.ratingSent(work, item, site);
  }

  /** The ratings of an activity's items wait under it. */
  idOfModule(moduleId: number): string {
    return this.offline.syncIdOf({ contextlevel: 'module', instanceid: moduleId });
  }

  async describe(
    { userid, courseid, contextlevel, instanceid }: CoreRatingWork,
    siteId: string,
  ): Promise<CoreOfflineDescription> {
    const author = userid
      ? await this.users.getProfile(userid, courseid, true, siteId).catch(() => undefined)
      : undefined;

    return {
      name: author
        ? this.translate.instant('core.rating.ratingof', { $a: author.fullname })
        : this.translate.instant('core.rating.rating'),
      link: contextlevel === 'module' ? `/module?id=${instanceid}` : undefined,
    };
  }
}
