import type { AddonModForumDiscussionRecord } from '../server';

/** As the site sorts them. */
export function sortDiscussions(
  discussions: AddonModForumDiscussionRecord[],
  sortOrder: number,
): AddonModForumDiscussionRecord[] {
  const field = (['timemodified', 'created', 'numreplies'] as const)[Math.floor((sortOrder - 1) / 2)];
  const direction = sortOrder % 2 ? -1 : 1;

  return [...discussions].sort(
    (a, b) => Number(b.pinned) - Number(a.pinned) || direction * (a[field] - b[field] || a.discussion - b.discussion),
  );
}
