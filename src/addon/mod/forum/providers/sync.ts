import { Injectable, inject } from '@angular/core';

import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import type { AddonModForumSitePost } from '../server';
import { AddonModForumProvider, amendLists, amendPost } from './forum';
import {
  AddonModForumOfflineProvider,
  type AddonModForumViewWork,
  AddonModForumViewsOfflineProvider,
  type AddonModForumWork,
} from './offline';

/** Sends what was written in forums. */
@Injectable({ providedIn: 'root' })
export class AddonModForumSyncProvider extends CoreSyncBaseProvider<AddonModForumWork> {
  override readonly areIndependent = true;
  protected readonly offline = inject(AddonModForumOfflineProvider);
  private readonly forums = inject(AddonModForumProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);

  send(work: AddonModForumWork, sending: CoreOfflineSending): Promise<unknown> {
    return this.deliver(work, sending);
  }

  /** The site has an older version: its post is changed, and no second one written. */
  override sendChange(work: AddonModForumWork, answer: any, sending: CoreOfflineSending): Promise<unknown> {
    return this.deliver(work, sending, answer);
  }

  override withdraw(work: AddonModForumWork, answer: any, sending: CoreOfflineSending): Promise<unknown> {
    if (work.kind === 'discussion') {
      return this.deliver({ ...work, groupids: [] }, { ...sending, files: [] }, answer);
    }

    return work.kind === 'reply' ? sending.write('mod_forum_delete_post', { postid: answer.id }) : Promise.resolve();
  }

  describe(work: AddonModForumWork): CoreOfflineDescription {
    const forum = 'cmid' in work && work.cmid ? `/module?id=${work.cmid}` : undefined;

    return {
      name: work.subject,
      text: work.message,
      link: work.kind === 'discussion' ? forum : `/forum/discussion?id=${work.discussionid}`,
    };
  }

  private async deliver(
    work: AddonModForumWork,
    { site, siteId, write, files, uploadFiles }: CoreOfflineSending,
    earlier?: { id?: number; discussionids?: number[] },
  ): Promise<unknown> {
    const { forumid, subject, message } = work;
    const content = {
      subject,
      message: this.textUtils.formatHtmlLines(message),
      itemid: files.length ? await uploadFiles() : 0,
    };
    if (work.kind === 'discussion') {
      const { groupids, subscribe, pinned } = work;
      try {
        // One call for all groups: it can't break between two of them.
        return await write('mod_forum_save_discussions', {
          ...content,
          forumid,
          groupids,
          subscribe,
          pinned,
          ...(earlier && { discussionids: earlier.discussionids }),
        });
      } finally {
        await site.invalidate('mod_forum_get_discussions', { forumid });
      }
    }

    const { discussionid } = work;
    const postid = work.kind === 'edit' ? work.postid : earlier?.id;
    try {
      const post: AddonModForumSitePost = postid
        ? await write('mod_forum_update_post', { ...content, postid })
        : await write('mod_forum_add_post', { ...content, ...replyOf(work) });
      await amendPost(site, discussionid, post);

      return post;
    } finally {
      // A refusal, too, says that something is other than the user knows.
      await this.forums.invalidateDiscussion(forumid, discussionid, siteId);
    }
  }
}

function replyOf(work: AddonModForumWork): { parent: number; isprivatereply: boolean } {
  const { parent, isprivatereply } = work as Extract<AddonModForumWork, { kind: 'reply' }>;

  return { parent, isprivatereply };
}

/** Tells the site what the user has read. */
@Injectable({ providedIn: 'root' })
export class AddonModForumViewsSyncProvider extends CoreSyncBaseProvider<AddonModForumViewWork> {
  protected readonly offline = inject(AddonModForumViewsOfflineProvider);

  async send(
    { forumid, discussionid, lastpostid }: AddonModForumViewWork,
    { site, write }: CoreOfflineSending,
  ): Promise<void> {
    await write('mod_forum_view_discussion', { discussionid, lastpostid });
    await site.amendWsCache('mod_forum_get_discussion', { discussionid }, ({ discussion, posts }) => {
      [discussion, ...posts].forEach((post) => (post.postread ||= post.id <= lastpostid));
      discussion.numunread = posts.filter(({ postread }) => !postread).length;
    });
    await amendLists(forumid, discussionid, site, (listed) => [{ ...listed, numunread: 0 }]);
    await site.invalidate('mod_forum_get_discussions', { forumid });
  }

  /** The user needn't hear when it fails. */
  describe(): CoreOfflineDescription {
    return {};
  }
}
