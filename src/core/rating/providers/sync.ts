/*
 * Sends ratings that wait on the device and hands the outcome to the rating provider, so that
 * stored answers and listeners learn of it. This happens both when the site takes a rating and
 * when it refuses one because it has a newer one. It also names and links a waiting rating for
 * display.
 */
import { Injectable, inject } from '@angular/core';

import { CoreRefusedError } from '@classes/errors';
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
    // These three fields serve the device only; what remains is the place and the rating, as the
    // site's function takes them.
    const { itemsetid: _, courseid: __, userid: ___, ...rating } = work;
    try {
      const { item } = await write('core_rating_rate_item', rating);
      await this.ratings.ratingChanged(work, item, site);
    } catch (error) {
      const { errorcode, details } = error as Partial<CoreRefusedError>;
      // Without a newer state from the site there is nothing to pass on, so the error goes on
      // unchanged.
      if (!details?.theirs) {
        throw error;
      }
      // The site's state is spread before throwing, as nothing after the throw would run.
      await this.ratings.ratingChanged(work, details.theirs, site);
      throw new CoreRefusedError(errorcode!, this.translate.instant('core.rating.ratedsince'), '', details);
    }
  }

  /** The ratings of an activity's items wait under it. */
  idOfModule(moduleId: number): string {
    return this.offline.syncIdOf({ contextlevel: 'module', instanceid: moduleId });
  }

  async describe(
    { userid, courseid, contextlevel, instanceid }: CoreRatingWork,
    siteId: string,
  ): Promise<CoreOfflineDescription> {
    // A `userid` of 0 means that the author isn't known. Then, or when the profile can't be read,
    // the general name is used instead of failing.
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
