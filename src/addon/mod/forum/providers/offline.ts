import { Injectable } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';
import type { CoreOfflineItem } from '@providers/offline/queue';

interface PostWork {
  forumid: number;
  /** Markup. */
  subject: string;
  message: string;
}

export interface AddonModForumReplyWork extends PostWork {
  kind: 'reply';
  discussionid: number;
  parent: number;
  isprivatereply: boolean;
}

/** The new text of a post that the site has. */
export interface AddonModForumEditWork extends PostWork {
  kind: 'edit';
  discussionid: number;
  postid: number;
}

export interface AddonModForumDiscussionWork extends PostWork {
  kind: 'discussion';
  /** Missing in what was stored by earlier versions. */
  cmid?: number;
  /** When the user posted it first, in milliseconds. With the forum it names the discussion until the site has it. */
  timecreated: number;
  groupids: number[];
  /** Their names, for as long as the discussion waits. */
  groupname?: string;
  subscribe: boolean;
  pinned: boolean;
}

export type AddonModForumWork = AddonModForumReplyWork | AddonModForumEditWork | AddonModForumDiscussionWork;

export type AddonModForumOfflineDiscussionRecord = CoreOfflineItem<AddonModForumDiscussionWork>;
export type AddonModForumOfflineReplyRecord = CoreOfflineItem<AddonModForumReplyWork | AddonModForumEditWork>;

/** Keeps what users write in forums on the device until the site has it. */
@Injectable({ providedIn: 'root' })
export class AddonModForumOfflineProvider extends CoreOfflineBaseProvider<AddonModForumWork, number, any> {
  readonly component = 'AddonModForum';
  protected syncIdOf = ({ forumid }: AddonModForumWork): number => forumid;
  // Of a post's versions the last one counts. Replies and discussions are new things each time.
  protected override keyOf = (work: AddonModForumWork): string | undefined =>
    work.kind === 'edit' ? `edit ${work.postid}` : undefined;

  async getNewDiscussions(
    forumId: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<AddonModForumOfflineDiscussionRecord[]> {
    return (await this.getItems(forumId, siteId)).filter(isDiscussion);
  }

  async getNewDiscussion(
    forumId: number,
    timeCreated: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<AddonModForumOfflineDiscussionRecord | undefined> {
    return (await this.getNewDiscussions(forumId, siteId)).find(({ work }) => work.timecreated === timeCreated);
  }

  /** @returns False when the site had it before. */
  async deleteNewDiscussion(
    forumId: number,
    timeCreated: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<boolean> {
    const item = await this.getNewDiscussion(forumId, timeCreated, siteId);

    return !!item && (await this.remove(item));
  }

  /** New replies in a discussion, and new versions of its posts. */
  async getReplies(
    forumId: number,
    discussionId: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<AddonModForumOfflineReplyRecord[]> {
    return repliesIn(await this.getItems(forumId, siteId), discussionId);
  }
}

export function repliesIn(
  items: CoreOfflineItem<AddonModForumWork>[],
  discussionId: number,
): AddonModForumOfflineReplyRecord[] {
  return items.filter(
    (item): item is AddonModForumOfflineReplyRecord =>
      item.work.kind !== 'discussion' && item.work.discussionid === discussionId,
  );
}

export function isDiscussion(item: CoreOfflineItem<AddonModForumWork>): item is AddonModForumOfflineDiscussionRecord {
  return item.work.kind === 'discussion';
}

export interface AddonModForumViewWork {
  forumid: number;
  discussionid: number;
  lastpostid: number;
}

/** Remembers what the user has read until the site knows it. */
@Injectable({ providedIn: 'root' })
export class AddonModForumViewsOfflineProvider extends CoreOfflineBaseProvider<AddonModForumViewWork> {
  readonly component = 'AddonModForumViews';
  protected syncIdOf = ({ forumid }: AddonModForumViewWork): number => forumid;
  protected override keyOf = ({ discussionid }: AddonModForumViewWork): number => discussionid;
}
