import type { AddonModForumPostRecord } from '../server';

export type AddonModForumSort = 'flat-oldest' | 'flat-newest' | 'nested';

/** A post with all its replies, each after the post that it answers. */
export function flattenPostHierarchy<T extends AddonModForumPostRecord>(parent: T): T[] {
  const flat: T[] = [];
  const waiting = [parent];
  // A thread may be deeper than calls can be.
  for (let post = waiting.pop(); post; post = waiting.pop()) {
    flat.push(post);
    waiting.push(...([...(post.children ?? [])].reverse() as T[]));
  }

  return flat;
}

/**
 * Arranges the replies of a discussion: as a list, or each in the `children` of the post that it answers. A reply to a
 * post that is gone answers the first one.
 */
export function arrangePosts<T extends AddonModForumPostRecord>(replies: T[], sort: AddonModForumSort): T[] {
  const inTime = [...replies].sort((a, b) => (a.created ?? 0) - (b.created ?? 0));
  inTime.forEach((post) => (post.children = []));
  if (sort !== 'nested') {
    return sort === 'flat-newest' ? inTime.reverse() : inTime;
  }
  const byId = new Map(inTime.map((post) => [post.id, post]));

  return inTime.filter((post) => {
    const parent = byId.get(post.parent);
    parent?.children!.push(post);

    return !parent;
  });
}
