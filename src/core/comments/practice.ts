import { PracticeError, type PracticeContext, definePractice } from '@site/practice';
import type { PracticeWorld } from '@site/world';

import { summaryOf } from '../user/practice';
import type { CoreCommentsArea, CoreCommentsCommentRecord } from './server';

interface PracticeComment {
  id: number;
  place: string;
  userid: number;
  content: string;
  timecreated: number;
}

/** What the user may do with the comments of an item. */
interface PracticeCommentRights {
  post: boolean;
  /** They may delete those of others. */
  moderate: boolean;
  /** What stands for an author whom the user may not know. */
  nameFor?(author: number): string | undefined;
}

const comments = new WeakMap<PracticeWorld, PracticeComment[]>();
const owners = new Map<string, (area: CoreCommentsArea, context: PracticeContext) => PracticeCommentRights>();

/**
 * Lets the items of a feature have comments. Called in the `setup` of its practice.
 *
 * @param enter Refuses whoever may not see the item.
 */
export function allowComments(
  component: string,
  area: string,
  enter: (area: CoreCommentsArea, context: PracticeContext) => PracticeCommentRights,
): void {
  owners.set(`${component} ${area}`, enter);
}

/** @param daysAgo When the comment was written. */
export function addComment(
  world: PracticeWorld,
  area: CoreCommentsArea,
  username: string,
  content: string,
  daysAgo: number,
): void {
  listOf(world).push({
    id: world.nextId(),
    place: placeOf(area),
    userid: world.getUser(username)!.id,
    content,
    timecreated: world.inDays(-daysAgo),
  });
}

/** For lists that bring the number along. */
export function countComments(world: PracticeWorld, area: CoreCommentsArea): number {
  const place = placeOf(area);

  return listOf(world).filter((comment) => comment.place === place).length;
}

function listOf(world: PracticeWorld): PracticeComment[] {
  const list = comments.get(world) ?? [];
  comments.set(world, list);

  return list;
}

function placeOf({ contextlevel, instanceid, component, itemid, area }: CoreCommentsArea): string {
  return [contextlevel, instanceid, component, itemid, area].join(' ');
}

function enter(area: CoreCommentsArea, context: PracticeContext): PracticeCommentRights {
  const owner = owners.get(`${area.component} ${area.area}`);
  if (!owner) {
    throw new PracticeError('nocomments', 'There can be no comments on this.');
  }

  return owner(area, context);
}

function toRecord(
  { id, userid, content, timecreated }: PracticeComment,
  { moderate, nameFor }: PracticeCommentRights,
  context: PracticeContext,
): CoreCommentsCommentRecord {
  const name = userid === context.user.id ? undefined : nameFor?.(userid);
  const { fullname, profileimageurl } = name
    ? { fullname: name, profileimageurl: '' }
    : summaryOf(context.world.getUser(userid)!, context);

  return {
    id,
    content: toMarkup(content),
    userid: name ? 0 : userid,
    fullname,
    profileimageurl,
    timecreated,
    delete: moderate || userid === context.user.id,
  };
}

/** Comments are typed as plain text. */
function toMarkup(text: string): string {
  return text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/\n/g, '<br>');
}

function check(content: string): string {
  if (!content.trim()) {
    throw new PracticeError('emptycomment', 'A comment needs some words.');
  }

  return content;
}

/** The comment, for those who may change it. */
function own(commentid: number, context: PracticeContext): { comment: PracticeComment; rights: PracticeCommentRights } {
  const comment = listOf(context.world).find(({ id }) => id === commentid);
  if (!comment) {
    throw new PracticeError('commentgone', 'This comment has been deleted.');
  }
  const [contextlevel, instanceid, component, itemid, area] = comment.place.split(' ');
  const rights = enter(
    { contextlevel, instanceid: Number(instanceid), component, itemid: Number(itemid), area },
    context,
  );
  if (comment.userid !== context.user.id && !rights.moderate) {
    throw new PracticeError('nopermissions', "You may not change other people's comments.");
  }

  return { comment, rights };
}

export default definePractice({
  current: {
    core_comment_update_comment: ({ commentid }, context) => ({ content: own(commentid, context).comment.content }),
  },

  functions: {
    core_comment_get_comments: ({ from, count, ...area }, context) => {
      const rights = enter(area, context);
      const place = placeOf(area);
      const found = listOf(context.world)
        .filter((comment) => comment.place === place)
        .sort((a, b) => b.timecreated - a.timecreated || b.id - a.id);

      return {
        comments: found.slice(from, from + count).map((comment) => toRecord(comment, rights, context)),
        total: found.length,
        canpost: rights.post,
      };
    },

    core_comment_count_comments: (area, context) => {
      enter(area, context);

      return { total: countComments(context.world, area) };
    },

    core_comment_add_comment: ({ content, ...area }, context) => {
      const { world, user } = context;
      const rights = enter(area, context);
      if (!rights.post) {
        throw new PracticeError('nopermissions', 'You may not comment on this.');
      }
      const comment = {
        id: world.nextId(),
        place: placeOf(area),
        userid: user.id,
        content: check(content),
        timecreated: world.time,
      };
      listOf(world).push(comment);
      if (area.contextlevel === 'user' && area.instanceid !== user.id) {
        world.notify(area.instanceid, {
          useridfrom: user.id,
          subject: `${user.firstname} has commented on what you wrote`,
          mobiletext: toMarkup(content),
          component: area.component,
          eventtype: 'comment',
          contexturl: `/${area.component}?userid=${area.instanceid}&entryid=${area.itemid}`,
        });
      }

      return { comment: toRecord(comment, rights, context) };
    },

    core_comment_update_comment: ({ commentid, content }, context) => {
      const { comment, rights } = own(commentid, context);
      comment.content = check(content);

      return { comment: toRecord(comment, rights, context) };
    },

    core_comment_delete_comment: ({ commentid }, context) => {
      const list = listOf(context.world);
      if (list.some(({ id }) => id === commentid)) {
        list.splice(list.indexOf(own(commentid, context).comment), 1);
      }

      return {};
    },
  },
});
