import { Injectable, inject } from '@angular/core';

import { CoreRatingSyncProvider } from '@core/rating/providers/sync';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { isEmptyMarkup } from '@providers/utils/html';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import type {
  AddonModForumDiscussionRecord,
  AddonModForumDiscussionState,
  AddonModForumPostRecord,
  AddonModForumRecord,
} from '../server';
import { AddonModForumProvider } from './forum';
import { AddonModForumSyncProvider } from './sync';

export type AddonModForumAuthor = Pick<AddonModForumPostRecord, 'userid' | 'userfullname' | 'userpictureurl'>;

/** What several screens of a forum do. */
@Injectable({ providedIn: 'root' })
export class AddonModForumHelperProvider {
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly forums = inject(AddonModForumProvider);
  private readonly ratingSync = inject(CoreRatingSyncProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly sync = inject(AddonModForumSyncProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** Locks, pins or stars a discussion, or takes that back, and tells the user when that fails. */
  async changeDiscussion(
    discussion: AddonModForumDiscussionRecord,
    state: AddonModForumDiscussionState,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const loading = this.domUtils.showModalLoading('core.sending', true);
    try {
      await this.forums.setDiscussionState(discussion, state, siteId);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.mod_forum.errorchangediscussion', true);
    } finally {
      loading.dismiss();
    }
  }

  /** The user, as author of what the site doesn't have yet. */
  getAuthor(site = this.sites.getCurrentSite()): AddonModForumAuthor {
    const { userid = 0, fullname = '', userpictureurl } = site?.getInfo() ?? {};

    return { userid, userfullname: fullname, userpictureurl };
  }

  /** Sends what waits in a forum, ratings included. */
  async synchronise(forumId: number, cmId: number, siteId: string): Promise<void> {
    await this.sync.synchronise(forumId, true, siteId, [[this.ratingSync, this.ratingSync.idOfModule(cmId)]]);
  }

  /** What a post still lacks, for its form. */
  readonly checkPost = ({ subject, message }: { subject: string; message: string }): Record<string, string> => ({
    subject: isEmptyMarkup(subject) ? this.translate.instant('addon.mod_forum.erroremptysubject') : '',
    message: isEmptyMarkup(message) ? this.translate.instant('addon.mod_forum.erroremptymessage') : '',
  });

  /**
   * Until when posts are wanted, or taken; empty when that doesn't matter.
   *
   * @param now At the site, in seconds.
   */
  getAvailabilityMessage({ duedate, cutoffdate }: AddonModForumRecord, now: number): string {
    const isClosed = cutoffdate > 0 && cutoffdate < now;
    const date = isClosed ? cutoffdate : duedate;
    if (!date) {
      return '';
    }
    const name = isClosed ? 'cutoffdatereached' : date < now ? 'thisforumhasduedate' : 'thisforumisdue';

    return this.translate.instant(`addon.mod_forum.${name}`, { $a: this.timeUtils.formatDate(date * 1000) });
  }
}
