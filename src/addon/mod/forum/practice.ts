import { type PracticeRatingRules, allowRatings, ratingInfoOf } from '@core/rating/practice';
import type { CoreRatingPlace } from '@core/rating/server';
import { type PracticeContext, PracticeError, definePractice, enterModule, may } from '@site/practice';
import type { PracticeUser } from '@site/world';

import { sortDiscussions } from './classes/sort-discussions';
import {
  ALL,
  type PracticeForumPlace,
  type PracticePost,
  addDiscussion,
  addPost,
  discussionRecord,
  enterForum,
  findDiscussion,
  findPost,
  mayDelete,
  mayDiscuss,
  mayEdit,
  maySeeDiscussion,
  postRecord,
  postsFor,
  reasonAgainstPosting,
} from './practice/forums';
import { addClubs } from './practice/clubs';
import type { AddonModForumPostContent, AddonModForumPostsRecord } from './server';

const MOST_AT_ONCE = 20;

/** Who may rate a post, and see what others think of it. */
function rulesOf({ itemid }: CoreRatingPlace, context: PracticeContext): PracticeRatingRules {
  const { place, discussion, post } = findPost(itemid, context);
  const { assessed = 0, scale = 0 } = place.module.data;
  const canManage = may('forum:manage', place, context);

  return {
    author: post.user,
    assessed,
    scale,
    rate: canManage,
    viewAggregate: canManage || post.user === context.user.id,
    viewAll: canManage,
    rated: () => discussion.revision++,
  };
}

export default definePractice({
  rights: {
    'forum:post': ['student', 'assistant', 'teacher'],
    'forum:manage': ['assistant', 'teacher'],
  },

  current: {
    mod_forum_update_post: ({ postid }, context) => {
      const { subject, message, files } = findPost(postid, context).post;

      return { subject, message, files: { itemid: files } };
    },
    mod_forum_save_discussions: ({ forumid, discussionids = [] }, context) => {
      // The same text stands in several groups. What was changed last counts.
      const [newest] = enterForum(forumid, context)
        .module.data.discussions.filter(({ id }) => discussionids.includes(id))
        .sort((one, other) => other.posts[0].modified - one.posts[0].modified);
      if (!newest) {
        return {};
      }
      const [{ subject, message, files }] = newest.posts;

      return { subject, message, pinned: newest.pinned, files: { itemid: files } };
    },
  },

  functions: {
    mod_forum_get_forum: ({ cmid }, context) => {
      const place = enterForum(enterModule(cmid, context).module.instance, context);
      const { course, module } = place;
      const { discussions: _, filter: __, ...data } = module.data;
      const canManage = may('forum:manage', place, context);
      const groups = course.groups.map(({ id }) => id);

      return {
        forum: {
          type: 'general',
          maxattachments: 3,
          maxbytes: 1048576,
          assessed: 0,
          scale: 0,
          duedate: 0,
          cutoffdate: 0,
          istracked: true,
          ...data,
          id: module.instance,
          cmid,
          course: course.id,
          name: module.name,
          intro: module.description ?? '',
        },
        access: {
          canstartdiscussion: [0, ALL, ...groups].some((group) => mayDiscuss(group, place, context)),
          canpindiscussions: canManage,
          canpostprivatereply: canManage,
          cancanposttomygroups: canManage,
        },
      };
    },

    mod_forum_get_discussions: ({ forumid, sortorder, from, count }, context) => {
      const place = enterForum(forumid, context);
      const discussions = sortDiscussions(
        place.module.data.discussions
          .filter((discussion) => maySeeDiscussion(discussion, place, context))
          .map((discussion) => discussionRecord(discussion, place, context)),
        sortorder,
      );

      const end = from + Math.min(count, 100);

      return { discussions: discussions.slice(from, end), canloadmore: end < discussions.length };
    },

    mod_forum_get_posts: ({ discussionids }, context) => {
      if (discussionids.length > MOST_AT_ONCE) {
        throw new PracticeError('toomany', `At most ${MOST_AT_ONCE} discussions can be read at once.`);
      }

      return {
        discussions: discussionids.flatMap((id) => {
          try {
            return [wholeOf(id, context)];
          } catch {
            return [];
          }
        }),
      };
    },

    mod_forum_get_discussion: ({ discussionid }, context) => wholeOf(discussionid, context),

    mod_forum_view_discussion: ({ discussionid, lastpostid }, context) => {
      findDiscussion(discussionid, context)
        .discussion.posts.filter(({ id }) => id <= lastpostid)
        .forEach(({ readBy }) => readBy.add(context.user.id));

      return null;
    },

    mod_forum_set_discussion_state: ({ discussionid, locked, pinned, starred }, context) => {
      const { discussion, place } = findDiscussion(discussionid, context);
      if ((locked !== undefined || pinned !== undefined) && !may('forum:manage', place, context)) {
        throw new PracticeError('nopermissions', 'Only teachers may do that.');
      }
      discussion.locked = locked ?? discussion.locked;
      discussion.pinned = pinned ?? discussion.pinned;
      if (starred !== undefined) {
        discussion.starredBy[starred ? 'add' : 'delete'](context.user.id);
      }
      discussion.revision++;

      return discussionRecord(discussion, place, context);
    },

    mod_forum_can_add_discussion: ({ forumid, groupid }, context) => {
      const place = enterForum(forumid, context);

      return {
        status: mayDiscuss(groupid, place, context),
        canpindiscussions: may('forum:manage', place, context),
        cancreateattachment: place.module.data.maxattachments !== 0,
      };
    },

    mod_forum_save_discussions: (params, context) => {
      const { forumid, groupids, pinned, discussionids = [], ...content } = params;
      const place = enterForum(forumid, context);
      const { data } = place.module;
      const reason = groupids.length && reasonAgainstPosting(place, context);
      if (reason) {
        throw reason;
      }
      if (!groupids.every((group) => mayDiscuss(group, place, context))) {
        throw new PracticeError('nopermissions', 'You may not start a discussion for this group.');
      }
      const known = data.discussions.filter(
        ({ id, posts }) => discussionids.includes(id) && posts[0].user === context.user.id,
      );
      const first = { ...checkContent(content, place, context), parent: 0, user: context.user.id };
      const saved = groupids.map((group) => {
        const discussion = known.find((candidate) => candidate.group === group);
        if (discussion) {
          Object.assign(discussion.posts[0], first);
          discussion.revision++;
        }

        return discussion ?? addDiscussion(data, { ...first }, context.world, { group });
      });
      data.discussions = data.discussions.filter((other) => !known.includes(other) || saved.includes(other));
      if (may('forum:manage', place, context)) {
        saved.forEach((discussion) => (discussion.pinned = pinned));
      }
      const posts = saved.map((discussion) => discussion.posts[0]);
      // Files that were left alone also belong to a group that was added.
      posts.forEach((post) => (post.files = known[0]?.posts[0].files ?? post.files));
      takeFiles(content.itemid, posts, place, context);

      return { discussionids: saved.map(({ id }) => id) };
    },

    mod_forum_add_post: ({ parent, isprivatereply, ...content }, context) => {
      const { place, discussion, post: answered } = findPost(parent, context);
      const reason = reasonAgainstPosting(place, context, discussion);
      if (reason) {
        throw reason;
      }
      if (answered.isPrivate || (isprivatereply && !may('forum:manage', place, context))) {
        throw new PracticeError('nopermissions', 'You may not reply like that.');
      }
      const text = checkContent(content, place, context);
      const post = addPost(
        discussion,
        { ...text, parent, user: context.user.id, isPrivate: isprivatereply },
        context.world,
      );
      takeFiles(content.itemid, [post], place, context);
      if (answered.user !== context.user.id) {
        context.world.notify(answered.user, {
          useridfrom: context.user.id,
          subject: post.subject,
          mobiletext: post.message,
          component: 'mod_forum',
          eventtype: 'posts',
          contexturl: `/forum/discussion?id=${discussion.id}&post=${post.id}`,
          courseid: place.course.id,
        });
      }

      return postRecord(post, discussion, place, context);
    },

    mod_forum_update_post: ({ postid, ...content }, context) => {
      const { place, discussion, post } = findPost(postid, context);
      if (!mayEdit(post, place, context)) {
        throw new PracticeError('cannoteditpost', 'This post can no longer be changed.');
      }
      Object.assign(post, checkContent(content, place, context), { modified: context.world.time });
      takeFiles(content.itemid, [post], place, context);
      discussion.revision++;

      return postRecord(post, discussion, place, context);
    },

    mod_forum_delete_post: ({ postid }, context) => {
      const { place, discussion, post } = findPost(postid, context);
      if (!mayDelete(post, discussion, place, context)) {
        throw new PracticeError('cannotdeletepost', 'This post can no longer be deleted.');
      }
      const gone = new Set([postid]);
      discussion.posts.forEach(({ id, parent }) => gone.has(parent) && gone.add(id));
      discussion.posts = discussion.posts.filter(({ id }) => !gone.has(id));
      discussion.revision++;
      if (!post.parent) {
        place.module.data.discussions = place.module.data.discussions.filter((other) => other !== discussion);
      }

      return null;
    },
  },

  setup: () => allowRatings('mod_forum', 'post', rulesOf),
  content: addClubs,
});

function wholeOf(id: number, context: PracticeContext): AddonModForumPostsRecord {
  const { place, discussion } = findDiscussion(id, context);
  const posts = postsFor(discussion, place, context);
  const [, ...replies] = posts;
  const ratingPlace = { contextlevel: 'module', instanceid: place.module.id, component: 'mod_forum', area: 'post' };

  return {
    courseid: place.course.id,
    cmid: place.module.id,
    discussion: discussionRecord(discussion, place, context),
    posts: replies.map((post) => postRecord(post, discussion, place, context)),
    ...(place.module.data.assessed && {
      ratinginfo: ratingInfoOf(
        ratingPlace,
        posts.map(({ id }) => id),
        context,
      ),
    }),
  };
}

function checkContent(
  { subject, message, itemid }: AddonModForumPostContent,
  { module }: PracticeForumPlace,
  { site, user }: PracticeContext,
): Pick<AddonModForumPostContent, 'subject' | 'message'> {
  const { maxattachments = 3, maxbytes = 1048576 } = module.data;
  const files = itemid ? site.drafts.list(user, itemid) : [];
  if (!subject.trim() || !message.trim()) {
    throw new PracticeError('emptymessage', 'A post needs a subject and a message.');
  }
  if (files.length > maxattachments || files.some(({ content }) => content.length > maxbytes)) {
    throw new PracticeError('toomanyfiles', 'These are more or larger files than this forum takes.');
  }

  return { subject, message };
}

/** The same files belong to the first posts of several groups. */
function takeFiles(
  itemid: number | undefined,
  posts: PracticePost[],
  { module }: PracticeForumPlace,
  { site, world, user }: PracticeContext,
): void {
  if (itemid === undefined) {
    return;
  }
  const mayRead = (id: number, reader: PracticeUser): boolean => {
    try {
      return !!findPost(id, { site, world, user: reader });
    } catch {
      return false;
    }
  };
  const files =
    itemid && posts.length
      ? site.drafts.publish(user, itemid, `mod_forum/${posts[0].id}`, {
          cmid: module.id,
          allowed: (reader) => posts.some(({ id }) => mayRead(id, reader)),
        })
      : [];
  posts.forEach((post) => (post.files = files));
}
