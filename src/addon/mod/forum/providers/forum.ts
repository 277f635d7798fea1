import { Injectable, inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import type { ServerParams } from '@classes/server';
import { type CoreSite, type CoreSiteWSPreSets } from '@classes/site';
import { CoreConfigProvider } from '@providers/config';
import { CoreEventsProvider } from '@providers/events';
import { CoreGroupsProvider } from '@providers/groups';
import { addRows, goOnWithDownload, readAllRows } from '@providers/loader/list-loader';
import { CoreSitesProvider } from '@providers/sites';

import { sortDiscussions } from '../classes/sort-discussions';
import type {
  AddonModForumAccessInfoRecord,
  AddonModForumDiscussionRecord,
  AddonModForumDiscussionState,
  AddonModForumPostRecord,
  AddonModForumPostsRecord,
  AddonModForumRecord,
  AddonModForumSitePost,
} from '../server';
import { AddonModForumViewsOfflineProvider } from './offline';

export interface AddonModForumSortOrder {
  /** Translation key. */
  label: string;
  value: number;
}

/** Something about a discussion is different now. */
export interface AddonModForumDiscussionChange {
  forumId: number;
  discussionId: number;
  changes: Partial<AddonModForumDiscussionRecord>;
  /** It was deleted. */
  isGone?: boolean;
}

const SORT_ORDER = 'AddonModForumSortOrder';
/** The site counts them from 1. */
const SORT_ORDERS = ['lastpostdesc', 'lastpostasc', 'createddesc', 'createdasc', 'repliesdesc', 'repliesasc'];
/** More than any forum has. A download stores the whole list with it. */
const ALL_DISCUSSIONS = 100000;
/** How many discussions a download asks for at once. */
const AT_ONCE = 500;

/** Reads forums, and does what can't wait until later. What users write goes through `AddonModForumOfflineProvider`. */
@Injectable({ providedIn: 'root' })
export class AddonModForumProvider {
  static readonly COMPONENT = 'AddonModForum';
  /** The group that stands for everybody. */
  static readonly ALL_PARTICIPANTS = -1;
  static readonly DISCUSSIONS_PER_PAGE = 20;

  /** The new discussion page is done with a discussion. */
  static readonly NEW_DISCUSSION_EVENT = 'addon_mod_forum_new_discussion' as CoreSiteEvent<{
    forumId: number;
    cmId: number;
    discussionIds?: number[];
    discTimecreated?: number;
  }>;
  /** Another discussion stands beside the list; 0 for none of them. */
  static readonly VIEW_DISCUSSION_EVENT = 'addon_mod_forum_view_discussion' as CoreSiteEvent<{
    forumId: number;
    discussion: number;
  }>;
  static readonly CHANGE_DISCUSSION_EVENT =
    'addon_mod_forum_change_discussion' as CoreSiteEvent<AddonModForumDiscussionChange>;

  private readonly config = inject(CoreConfigProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly groups = inject(CoreGroupsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly views = inject(AddonModForumViewsOfflineProvider);

  async getForum(
    cmId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<{ forum: AddonModForumRecord; access: AddonModForumAccessInfoRecord }> {
    return (await this.sites.getSite(siteId)).read('mod_forum_get_forum', { cmid: cmId }, preSets);
  }

  async getDiscussions(
    forumId: number,
    sortOrder: number,
    from: number,
    count: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<{ discussions: AddonModForumDiscussionRecord[]; canloadmore: boolean }> {
    const site = await this.sites.getSite(siteId);
    const params = { forumid: forumId, sortorder: sortOrder, from, count };
    const part = await site.readOrFind(
      'mod_forum_get_discussions',
      params,
      preSets,
      () => findDownloaded(params, site),
      from > 0,
    );
    // What the user has read without a connection isn't new any more.
    const read = new Set((await this.views.getItems(forumId, site.getId())).map(({ work }) => work.discussionid));
    part.discussions
      .filter(({ discussion }) => read.has(discussion))
      .forEach((discussion) => (discussion.numunread = 0));

    return part;
  }

  /** For a download. */
  async getAllDiscussions(
    forumId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModForumDiscussionRecord[]> {
    const site = await this.sites.getSite(siteId);
    const whole = allDiscussions(forumId);
    const discussions = await readAllRows(
      async (from) => {
        const part = await site.read('mod_forum_get_discussions', { ...whole, from, count: AT_ONCE }, preSets);

        return { items: part.discussions, canLoadMore: part.canloadmore };
      },
      ({ discussion }) => discussion,
    );
    await site.storeInWsCache('mod_forum_get_discussions', whole, { discussions, canloadmore: false });
    await site.forgetPages(
      'mod_forum_get_discussions',
      // What was just read is read again in a moment.
      ({ forumid, count }) => forumid === forumId && count !== ALL_DISCUSSIONS && count !== AT_ONCE,
    );

    return discussions;
  }

  /** Reads several discussions at once, and stores them as if each had been opened. */
  async downloadDiscussions(discussionids: number[], siteId?: string): Promise<AddonModForumPostsRecord[]> {
    const site = await this.sites.getSite(siteId);
    const { discussions } = await site.call('mod_forum_get_posts', { discussionids });
    for (const whole of discussions) {
      await site.storeInWsCache('mod_forum_get_discussion', { discussionid: whole.discussion.discussion }, whole);
    }

    return discussions;
  }

  async getDiscussion(
    discussionId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModForumPostsRecord> {
    const site = await this.sites.getSite(siteId);

    return site.read('mod_forum_get_discussion', { discussionid: discussionId }, preSets);
  }

  /** @returns Nothing for one that is gone. */
  async getPost(
    postId: number,
    discussionId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModForumPostRecord | undefined> {
    const { discussion, posts } = await this.getDiscussion(discussionId, siteId, preSets);

    return [discussion, ...posts].find(({ id }) => id === postId);
  }

  getAvailableSortOrders(): AddonModForumSortOrder[] {
    return SORT_ORDERS.map((name, index) => ({
      label: `addon.mod_forum.discussionlistsortby${name}`,
      value: index + 1,
    }));
  }

  /** What the user has chosen last, in any forum. */
  async getSelectedSortOrder(): Promise<AddonModForumSortOrder> {
    const orders = this.getAvailableSortOrders();
    const chosen = await this.config.get(SORT_ORDER, 1).catch(() => 1);

    return orders.find(({ value }) => value === Number(chosen)) ?? orders[0];
  }

  async setSelectedSortOrder({ value }: AddonModForumSortOrder): Promise<void> {
    await this.config.set(SORT_ORDER, value);
  }

  /** Locks, pins or stars a discussion, or takes that back. */
  async setDiscussionState(
    { forum, discussion }: AddonModForumDiscussionRecord,
    state: AddonModForumDiscussionState,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const { locked, pinned, starred } = await site.call('mod_forum_set_discussion_state', {
      discussionid: discussion,
      ...state,
    });
    const changes = { locked, pinned, starred };
    await site.amendWsCache('mod_forum_get_discussion', { discussionid: discussion }, (stored) =>
      Object.assign(stored.discussion, changes),
    );
    await amendLists(forum, discussion, site, (listed) => [Object.assign(listed, changes)]);
    await this.invalidateDiscussion(forum, discussion, siteId);
    this.tell({ forumId: forum, discussionId: discussion, changes }, siteId);
  }

  /** The user has seen all that is in a discussion now. */
  async markAsRead(
    { discussion, posts }: AddonModForumPostsRecord,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const { forum: forumId, discussion: discussionId } = discussion;
    const all = [discussion, ...posts];
    if (all.every(({ postread }) => postread)) {
      return;
    }
    const lastpostid = Math.max(...all.map(({ id }) => id));
    this.tell({ forumId, discussionId, changes: { numunread: 0 } }, siteId);
    await this.views.save({ forumid: forumId, discussionid: discussionId, lastpostid }, {}, siteId);
  }

  /** With the first post the whole discussion goes. */
  async deletePost(
    { id: postId, parent }: AddonModForumPostRecord,
    { forum, discussion }: Pick<AddonModForumDiscussionRecord, 'forum' | 'discussion'>,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('mod_forum_delete_post', { postid: postId! });
    await site.amendWsCache('mod_forum_get_discussion', { discussionid: discussion }, (stored) => {
      stored.posts = stored.posts.filter(({ id }) => id !== postId);
    });
    if (!parent) {
      await amendLists(forum, discussion, site, () => []);
    }
    await this.invalidateDiscussion(forum, discussion, siteId);
    this.tell({ forumId: forum, discussionId: discussion, changes: {}, isGone: !parent }, siteId);
  }

  /** Whether a discussion for all participants reaches everybody: older sites hid it from groups. */
  isAllParticipantsFixed(site = this.sites.getCurrentSite()): boolean {
    return !!site?.wsAvailable('mod_forum_can_add_discussion');
  }

  canAddDiscussionToAll(
    forumId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<{ status: boolean; canpindiscussions: boolean; cancreateattachment: boolean }> {
    return this.canAddDiscussion(forumId, AddonModForumProvider.ALL_PARTICIPANTS, siteId, preSets);
  }

  async canAddDiscussion(
    forumId: number,
    groupId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<{ status: boolean; canpindiscussions: boolean; cancreateattachment: boolean }> {
    const site = await this.sites.getSite(siteId);

    return site.read('mod_forum_can_add_discussion', { forumid: forumId, groupid: groupId }, preSets);
  }

  async invalidateCanAddDiscussion(forumId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_forum_can_add_discussion', { forumid: forumId });
  }

  /** Reads what the form for a new discussion asks for, so that it opens without a connection too. */
  async prepareNewDiscussion(
    { id, cmid, course }: AddonModForumRecord,
    siteId = this.sites.getCurrentSiteId(),
    preSets: CoreSiteWSPreSets = {},
  ): Promise<void> {
    await Promise.all([
      this.groups.getActivityGroupInfo(cmid, siteId, preSets),
      this.groups.getUserGroupsInCourse(course, siteId, preSets),
      this.canAddDiscussionToAll(id, siteId, preSets),
    ]);
  }

  /** The forum and its list, but not what is in the discussions. */
  async invalidateForum(cmId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all([
      site.invalidate('mod_forum_get_forum', { cmid: cmId }),
      site.invalidate('mod_forum_get_discussions'),
    ]);
  }

  /** A discussion, with what the list of its forum says of it. */
  async invalidateDiscussion(forumId: number, discussionId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all([
      site.invalidate('mod_forum_get_discussion', { discussionid: discussionId }),
      site.invalidate('mod_forum_get_discussions', { forumid: forumId }),
    ]);
  }

  private tell(change: AddonModForumDiscussionChange, siteId: string): void {
    this.events.trigger(AddonModForumProvider.CHANGE_DISCUSSION_EVENT, change, siteId);
  }
}

function allDiscussions(forumid: number) {
  return { forumid, sortorder: 1, from: 0, count: ALL_DISCUSSIONS };
}

/** A part of the list, from a download that has stored all of it. */
async function findDownloaded(
  params: ServerParams<'mod_forum_get_discussions'>,
  site: CoreSite,
): Promise<{ discussions: AddonModForumDiscussionRecord[]; canloadmore: boolean } | undefined> {
  const { forumid, sortorder, from, count } = params;
  const page = { ...params, from: 0, count: AddonModForumProvider.DISCUSSIONS_PER_PAGE };
  const whole = await site.getStoredAnswer('mod_forum_get_discussions', allDiscussions(forumid));
  // Who asks for more at once has them on the screen, as the site has given them since.
  if (!whole || (!from && count > page.count)) {
    return undefined;
  }
  // The others go on from what the site has said last. In another order it may have told of discussions that are newer.
  const pages = await Promise.all(
    SORT_ORDERS.map((_, index) => site.getStoredAnswer('mod_forum_get_discussions', { ...page, sortorder: index + 1 })),
  );
  const first = pages[sortorder - 1];
  const last = first?.discussions.at(-1);
  const idOf = ({ discussion }: AddonModForumDiscussionRecord): number => discussion;
  const known = pages.reduce((rows, part) => addRows(part?.discussions ?? [], rows, idOf), whole.discussions);
  const all = goOnWithDownload(
    first && { items: first.discussions, canLoadMore: first.canloadmore },
    sortDiscussions(known, sortorder).filter((one) => !last || !isAlwaysBefore(one, last, sortorder)),
    idOf,
  );

  return { discussions: all.slice(from, from + count), canloadmore: from + count < all.length };
}

/**
 * Whether a discussion stands before another one for as long as the site has it. Others may write in it, delete their
 * posts and unpin it, so only the time counts at which it was begun.
 */
function isAlwaysBefore(
  { created }: AddonModForumDiscussionRecord,
  other: AddonModForumDiscussionRecord,
  sortOrder: number,
): boolean {
  const isNewer = created > (sortOrder === 1 ? other.timemodified : other.created);

  return !other.pinned && ((sortOrder === 4 && created < other.created) || ([1, 3].includes(sortOrder) && isNewer));
}

/** Takes a post into a stored discussion, in place of its older version. */
export async function amendPost(site: CoreSite, discussionId: number, post: AddonModForumSitePost): Promise<void> {
  await site.amendWsCache('mod_forum_get_discussion', { discussionid: discussionId }, ({ discussion, posts }) => {
    const known = [discussion, ...posts].find(({ id }) => id === post.id);
    if (known) {
      // What the site leaves out is no longer so.
      Object.assign(known, { written: undefined }, post);
    } else {
      posts.push(post);
    }
  });
}

/**
 * Changes a discussion in every list that is stored, whatever its order.
 *
 * @param change Gives nothing for one that is gone.
 */
export function amendLists(
  forumid: number,
  discussionId: number,
  site: CoreSite,
  change: (listed: AddonModForumDiscussionRecord) => AddonModForumDiscussionRecord[],
): Promise<void> {
  return site.amendWsCache('mod_forum_get_discussions', { forumid }, (answer) => {
    answer.discussions = answer.discussions.flatMap((listed) =>
      listed.discussion === discussionId ? change(listed) : [listed],
    );
  });
}
