/*
 * Checks from which records the names and pictures of users are learnt, and when another name is
 * reported as a change. Before each test a new CoreSitePeople is built over the two tables it
 * uses, and the mock that collects its reports is emptied. The second argument of learnFrom puts
 * the answers in order, so small numbers serve as times.
 */
import { beforeEach, expect, test, vi } from 'vitest';

import { CoreDbProvider } from '@providers/db';

import { createServices } from '../testing/services';
import { WS_CACHE_TABLE } from './site-cache';
import { CoreSitePeople, USERS_TABLE } from './site-people';

const tell = vi.fn();
let people: CoreSitePeople;

beforeEach(async () => {
  tell.mockClear();
  const db = createServices().get(CoreDbProvider).getDB('people');
  await db.createTablesFromSchema([WS_CACHE_TABLE, USERS_TABLE]);
  people = new CoreSitePeople(db, tell);
});

const ines = { id: 5, fullname: 'Inês Lopes', profileimageurl: '/ines.png' };

test.each([
  ['somebody whom the viewer may not know', { id: 5, userid: 0, fullname: 'Participant 7', profileimageurl: '' }],
  ['a number that stands for somebody', { submitid: 5, blindid: 5, userfullname: 'Participant 5' }],
  ['a number without a name', { submitid: 5, blindid: 5, status: 'new' }],
  ['an anonymous response', { id: 5, number: 1, fullname: 'Anonymous' }],
  ['a course', { id: 5, fullname: 'Choir', courseimage: '/choir.png' }],
  ['an answer that is none', { id: '5', fullname: {}, userid: ['5'], profileimageurl: 7 }],
])('no name is learnt from %s, and none is shown there', async (_, record) => {
  await people.learnFrom([ines], 1);
  const answer = structuredClone({ rows: [record] });
  // A later answer could replace the known name, and an earlier one could have that name written
  // into itself, so both orders are tried.
  await people.learnFrom(answer, 2);
  await people.learnFrom(answer, 0);
  expect(answer).toEqual({ rows: [record] });
  expect(await people.find(5)).toEqual(ines);
  expect(tell).not.toHaveBeenCalled();
});

test.each([true, 'Done', null])('an answer without records, such as %s, is taken as it is', async (answer) => {
  await expect(people.learnFrom(answer, 1)).resolves.toBeUndefined();
});

test('who is first named without a picture has not changed when it comes', async () => {
  // Nobody is known when the mentions are filtered, so the two without a picture are passed over
  // and Inês is stored with both fields at once.
  await people.learnFrom(
    [{ userid: 5, userfullname: ines.fullname }, ines, { userid: 5, userfullname: ines.fullname }],
    1,
  );
  expect(await people.find(5)).toEqual(ines);
  expect(tell).not.toHaveBeenCalled();
});

test('a site that writes a name in two ways does not keep the screens busy', async () => {
  // The second answer replaces the name and sets changed to 2. Another replacement would need a
  // time above 420002, so the answers up to 9 lead to no further report.
  for (let asked = 1; asked < 10; asked++) {
    await people.learnFrom([asked % 2 ? ines : { ...ines, fullname: 'Lopes, Inês' }], asked);
  }
  await vi.waitFor(() => expect(tell).toHaveBeenCalledWith([5]));
  expect(tell).toHaveBeenCalledTimes(1);
});
