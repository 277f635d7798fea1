/*
 * Checks who may read blog entries on the practice site and who may write, change or delete
 * comments on them. One site serves all tests, and each case adds its own entry by Mina. Entries
 * of earlier cases stay, so a case looks for its entry's id and not at the length of the list.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';

import type { CoreCommentsArea } from '@core/comments/server';
import { PracticeSite } from '@site/server';

import { addEntry } from './practice';

let site: PracticeSite;
const refused = { errorcode: 'nopermissions' };

beforeAll(async () => {
  site = await PracticeSite.start();
  site.world.addCourse({ fullname: 'Writing', students: ['mina', 'omar'] });
});
afterAll(() => site.stop());

/**
 * Looked up when called, since the course exists only once beforeAll has run. The table of cases
 * is built earlier, which is why it says inCourse and gives no id.
 */
const courseId = (): number => site.world.courses.find(({ fullname }) => fullname === 'Writing')!.id;

/** The comments on an entry of mina. */
function areaOf(entry: Parameters<typeof addEntry>[2]): CoreCommentsArea {
  const { id, userid } = addEntry(site.world, 'mina', entry);

  // The context is the author even for an entry in a course; only itemid says which entry it is.
  return { contextlevel: 'user', instanceid: userid, component: 'blog', itemid: id, area: 'format_blog' };
}

/** Who of these finds the entry, and who may read and write comments on it. */
async function readersOf(area: CoreCommentsArea): Promise<Record<string, string[]>> {
  const readers: Record<string, string[]> = { entry: [], comments: [] };
  for (const name of ['mina', 'omar', 'ada', 'lea']) {
    const { entries } = await site.callAs(name, 'core_blog_get_entries', { from: 0, count: 100 });
    if (entries.some(({ id }) => id === area.itemid)) {
      readers['entry'].push(name);
    }
    // A refusal counts as an answer only with this code, and any other error fails the test.
    await site.callAs(name, 'core_comment_add_comment', { ...area, content: `From ${name}` }).then(
      () => readers['comments'].push(name),
      (error) => expect(error).toMatchObject({ errorcode: 'entrygone' }),
    );
  }

  return readers;
}

test.each([
  { what: 'A draft', entry: { publishstate: 'draft' as const }, readers: ['mina'] },
  { what: 'An entry of a course', entry: { inCourse: true }, readers: ['mina', 'omar', 'ada'] },
  { what: 'Any other entry', entry: {}, readers: ['mina', 'omar', 'ada', 'lea'] },
])('$what is read and commented on by $readers', async ({ entry: { inCourse, ...entry }, readers }) => {
  const area = areaOf({ ...entry, courseid: inCourse ? courseId() : undefined });

  // The same names twice: whoever finds the entry may comment on it, and nobody else.
  expect(await readersOf(area)).toEqual({ entry: readers, comments: readers });
});

test('a comment is deleted by its author, the author of the entry and teachers, and changed by nobody else', async () => {
  const area = areaOf({ courseid: courseId() });
  const write = async (): Promise<number> =>
    (await site.callAs('omar', 'core_comment_add_comment', { ...area, content: 'Well said' })).comment.id;
  const remove = async (name: string, commentid: number): Promise<unknown> =>
    site.callAs(name, 'core_comment_delete_comment', { commentid });

  const first = await write();
  await expect(remove('jonas', first)).rejects.toMatchObject(refused);
  await expect(
    site.callAs('jonas', 'core_comment_update_comment', { commentid: first, content: 'Badly said' }),
  ).rejects.toMatchObject(refused);
  // Omar deletes as the author of the comment, Mina as the author of the entry, Ada as neither.
  // Each needs a new comment, as a deleted one is gone.
  await remove('omar', first);
  await remove('mina', await write());
  await remove('ada', await write());
  // That nothing was refused isn't enough: the comments have to be gone as well.
  expect(await site.callAs('mina', 'core_comment_count_comments', area)).toEqual({ total: 0 });
});
