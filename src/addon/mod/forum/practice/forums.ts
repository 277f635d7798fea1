import type { CoreSiteFile } from '@classes/attachment';
import type { CoreTagFeedRecord } from '@core/tag/feed-area';
import { setTags } from '@core/tag/practice';
import type { CoreTagRecord } from '@core/tag/server';
import { type PracticeContext, PracticeError, type PracticePlace, enterInstance, groupsOf, may } from '@site/practice';
import type { PracticeModule, PracticeWorld } from '@site/world';

import type { AddonModForumDiscussionRecord, AddonModForumSitePost } from '../server';

export interface PracticePost {
  id: number;
  parent: number;
  user: number;
  subject: string;
  message: string;
  created: number;
  modified: number;
  files: CoreSiteFile[];
  isPrivate?: boolean;
  tags?: CoreTagRecord[];
  readBy: Set<number>;
}

export interface PracticeDiscussion {
  id: number;
  /** -1: all participants; 0: the forum has no groups. */
  group: number;
  pinned: boolean;
  locked: boolean;
  starredBy: Set<number>;
  /** Learners see it between these times only. */
  timestart?: number;
  timeend?: number;
  revision: number;
  /** The first one begins the discussion. */
  posts: PracticePost[];
}

export interface PracticeForum {
  /** In one for questions and answers ("qanda") learners see what others have answered once they have done so. */
  type?: string;
  maxattachments?: number;
  maxbytes?: number;
  duedate?: number;
  cutoffdate?: number;
  assessed?: number;
  scale?: number;
  /** What the site's filters make of words. */
  filter?: Record<string, string>;
  discussions: PracticeDiscussion[];
}

export interface PracticeForumPlace extends Omit<PracticePlace, 'module'> {
  module: Omit<PracticeModule, 'data'> & { data: PracticeForum };
}

export const ALL = -1;
/** How long users may change what they have posted, in seconds. */
const EDITING_TIME = 1800;

export function enterForum(id: number, context: PracticeContext, right?: string): PracticeForumPlace {
  const place = enterInstance('forum', id, context, right);
  // Other features have forums too, in which nobody has written yet.
  place.module.data ??= { discussions: [] };

  return place as PracticeForumPlace;
}

export function findDiscussion(
  id: number,
  context: PracticeContext,
): { place: PracticeForumPlace; discussion: PracticeDiscussion } {
  for (const { instance, data } of context.world.getModules<PracticeForum>('forum')) {
    const discussion = (data as PracticeForum | undefined)?.discussions.find((candidate) => candidate.id === id);
    if (discussion) {
      const place = enterForum(instance, context);
      if (!maySeeDiscussion(discussion, place, context)) {
        break;
      }

      return { place, discussion };
    }
  }
  throw new PracticeError('discussionnotfound', 'This discussion is no longer there.');
}

export function findPost(id: number, context: PracticeContext) {
  const found = context.world
    .getModules<PracticeForum>('forum')
    .flatMap(({ data }): PracticeDiscussion[] => data?.discussions ?? [])
    .find(({ posts }) => posts.some((post) => post.id === id));
  const { place, discussion } = found ? findDiscussion(found.id, context) : {};
  const post = discussion?.posts.find((candidate) => candidate.id === id);
  if (!place || !discussion || !post || !maySeePost(post, discussion, place, context)) {
    throw new PracticeError('postnotfound', 'This post has been deleted.');
  }

  return { place, discussion, post };
}

export function maySeeDiscussion(
  { group, timestart = 0, timeend = Infinity, posts }: PracticeDiscussion,
  place: PracticeForumPlace,
  context: PracticeContext,
): boolean {
  const { user, world } = context;
  const isOpen = timestart <= world.time && world.time < timeend;
  if (!isOpen && posts[0].user !== user.id && !may('forum:manage', place, context)) {
    return false;
  }

  return place.module.groupmode !== 1 || group < 1 || groupsOf(place, context).some(({ id }) => id === group);
}

/** Only those whom it concerns read a private reply, and in some forums only those who have answered read the others. */
function maySeePost(
  { user, parent, isPrivate }: PracticePost,
  { posts }: PracticeDiscussion,
  place: PracticeForumPlace,
  context: PracticeContext,
): boolean {
  const { id } = context.user;
  const isEarly = place.module.data.type === 'qanda' && !!parent && !posts.some((own) => own.parent && own.user === id);

  return (
    user === id ||
    may('forum:manage', place, context) ||
    (isPrivate ? posts.find((answered) => answered.id === parent)?.user === id : !isEarly)
  );
}

export function postsFor(
  discussion: PracticeDiscussion,
  place: PracticeForumPlace,
  context: PracticeContext,
): PracticePost[] {
  return discussion.posts.filter((post) => maySeePost(post, discussion, place, context));
}

/** Why the user may write nothing new here. */
export function reasonAgainstPosting(
  place: PracticeForumPlace,
  context: PracticeContext,
  discussion?: PracticeDiscussion,
): PracticeError | undefined {
  const { cutoffdate } = place.module.data;
  const { world, user } = context;
  if (!may('forum:post', place, context)) {
    return new PracticeError('nopermissions', 'You may not write in this forum.');
  }
  if (discussion?.locked) {
    return new PracticeError('discussionlocked', 'This discussion has been locked. It takes no more replies.');
  }
  if (may('forum:manage', place, context)) {
    return undefined;
  }
  if (cutoffdate && cutoffdate < world.time) {
    return new PracticeError('cutoffdatereached', 'This forum has closed. It takes no more posts.');
  }
  const isMember = place.course.groups.some(({ id, members }) => id === discussion?.group && members.has(user.id));
  if (discussion && discussion.group > 0 && !isMember) {
    return new PracticeError('notingroup', 'Only the members of this group may reply.');
  }

  return undefined;
}

/** Whether the user may start a discussion for a group. */
export function mayDiscuss(group: number, place: PracticeForumPlace, context: PracticeContext): boolean {
  const { course, module } = place;
  if (module.data.type === 'single' || reasonAgainstPosting(place, context)) {
    return false;
  }
  if (!module.groupmode) {
    return group <= 0;
  }
  const isAllowed = may('core:allgroups', place, context);

  return group > 0
    ? course.groups.some(({ id, members }) => id === group && (isAllowed || members.has(context.user.id)))
    : group === ALL && isAllowed;
}

export function mayEdit(post: PracticePost, place: PracticeForumPlace, context: PracticeContext): boolean {
  const isOwn = post.user === context.user.id && post.created + EDITING_TIME > context.world.time;

  return may('forum:manage', place, context) || (isOwn && !reasonAgainstPosting(place, context));
}

export function mayDelete(
  post: PracticePost,
  discussion: PracticeDiscussion,
  place: PracticeForumPlace,
  context: PracticeContext,
): boolean {
  const isAnswered = discussion.posts.some(({ parent }) => parent === post.id);

  return may('forum:manage', place, context) || (mayEdit(post, place, context) && !isAnswered);
}

export function postRecord(
  post: PracticePost,
  discussion: PracticeDiscussion,
  place: PracticeForumPlace,
  context: PracticeContext,
): AddonModForumSitePost & { created: number } {
  const { site, world, user } = context;
  const author = world.getUser(post.user)!;
  const message = filter(post.message, place.module.data);
  const canedit = mayEdit(post, place, context);

  return {
    id: post.id,
    parent: post.parent,
    subject: post.subject,
    message,
    userid: author.id,
    userfullname: `${author.firstname} ${author.lastname}`,
    userpictureurl: author.picture ? site.fileUrl(author.picture) : '',
    groupname: place.course.groups.find(({ id }) => id === discussion.group)?.name,
    created: post.created,
    modified: post.modified,
    postread: post.user === user.id || post.readBy.has(user.id),
    isprivatereply: !!post.isPrivate,
    canreply: !post.isPrivate && !reasonAgainstPosting(place, context, discussion),
    canedit,
    candelete: mayDelete(post, discussion, place, context),
    wordcount: post.message.replace(/<[^>]*>/g, ' ').match(/\S+/g)?.length ?? 0,
    url: `${site.url}/forum/discussion?id=${discussion.id}&post=${post.id}`,
    attachments: post.files,
    tags: post.tags,
    ...(canedit && message !== post.message && { written: post.message }),
  };
}

export function discussionRecord(
  discussion: PracticeDiscussion,
  place: PracticeForumPlace,
  context: PracticeContext,
): AddonModForumDiscussionRecord {
  const posts = postsFor(discussion, place, context);
  const { id } = context.user;

  return {
    ...postRecord(posts[0], discussion, place, context),
    discussion: discussion.id,
    forum: place.module.instance,
    groupid: discussion.group,
    timemodified: Math.max(...posts.map(({ created }) => created)),
    revision: discussion.revision,
    numreplies: posts.length - 1,
    numunread: posts.filter(({ user, readBy }) => user !== id && !readBy.has(id)).length,
    pinned: discussion.pinned,
    starred: discussion.starredBy.has(id),
    locked: discussion.locked,
    canlock: may('forum:manage', place, context),
    canfavourite: true,
  };
}

export function addPost(
  discussion: PracticeDiscussion,
  post: Pick<PracticePost, 'parent' | 'user' | 'subject' | 'message'> & Partial<PracticePost>,
  world: PracticeWorld,
): PracticePost {
  const added = {
    id: world.nextId(),
    created: world.time,
    modified: post.created ?? world.time,
    files: [],
    readBy: new Set<number>(),
    ...post,
  };
  discussion.posts.push(added);
  discussion.revision++;

  return added;
}

export function tagPost(post: PracticePost, names: string[], world: PracticeWorld): void {
  const describe = (context: PracticeContext): CoreTagFeedRecord | undefined => {
    try {
      const { place, discussion } = findPost(post.id, context);
      const { id, subject: heading, url, userfullname } = postRecord(post, discussion, place, context);

      return { id, heading, url: url!, details: [userfullname, place.course.fullname] };
    } catch {
      return undefined;
    }
  };
  post.tags = setTags(world, { component: 'mod_forum', itemtype: 'forum_posts', id: post.id, describe }, names);
}

export function addDiscussion(
  forum: PracticeForum,
  first: Parameters<typeof addPost>[1],
  world: PracticeWorld,
  options: Partial<PracticeDiscussion> = {},
): PracticeDiscussion {
  const discussion: PracticeDiscussion = {
    id: world.nextId(),
    group: 0,
    pinned: false,
    locked: false,
    starredBy: new Set(),
    revision: 0,
    posts: [],
    ...options,
  };
  addPost(discussion, first, world);
  forum.discussions.push(discussion);

  return discussion;
}

function filter(text: string, { filter: words = {} }: PracticeForum): string {
  return Object.entries(words).reduce((changed, [word, markup]) => changed.replaceAll(word, markup), text);
}
