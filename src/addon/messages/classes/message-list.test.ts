/*
 * Feeds the message list with made-up answers and checks its order, its paging, which objects it
 * keeps and where it shows dates, authors and tails. The helper sent gives records with times in
 * seconds, as toShown expects them, while waits gives pending messages in milliseconds. Lists are
 * compared by id, or by text where a message has no id yet.
 */
import { expect, test } from 'vitest';

import { AddonMessagesMessageList, type AddonMessagesShownMessage } from './message-list';

const ME = 1;
const DAY = 86400;
/**
 * Noon in local time, so that the few seconds added by sent never reach another day, in whatever
 * time zone the test runs.
 */
const NOON = new Date(2026, 4, 4, 12).getTime() / 1000;

const sent = (id: number, useridfrom = 2, timecreated = NOON + id, clientid?: string) => ({
  id,
  useridfrom,
  text: `Message ${id}`,
  timecreated,
  clientid,
});
const waits = (clientid: string): AddonMessagesShownMessage => ({
  useridfrom: ME,
  text: clientid,
  timecreated: NOON * 1000,
  clientid,
  pending: true,
});
const answer = (messages: ReturnType<typeof sent>[], canloadmore = false) => ({
  messages,
  canloadmore,
  members: [],
  unreadfrom: 0,
});
const namesOf = ({ messages }: AddonMessagesMessageList) => messages.map(({ id, text }) => id ?? text);

test('a message stands there once while it waits, when its answer was lost, and when it has arrived', () => {
  const list = new AddonMessagesMessageList(() => false);
  list.update(answer([sent(1)]), [waits('a'), waits('b')]);
  expect(namesOf(list)).toEqual([1, 'a', 'b']);
  list.update(answer([sent(1), sent(2, ME, NOON, 'a')]), [waits('a'), waits('b')]);
  expect(namesOf(list)).toEqual([1, 2, 'b']);
  list.update(answer([sent(1), sent(2, ME, NOON, 'a'), sent(3, ME, NOON, 'b')]), []);
  expect(namesOf(list)).toEqual([1, 2, 3]);
});

test('a fetch takes away what is gone, but nothing that is older than its answer', () => {
  const list = new AddonMessagesMessageList(() => false);
  list.update(answer([sent(5), sent(6), sent(7)], true), []);
  list.addOlder(answer([sent(3), sent(4)], true));
  const [three] = list.messages;

  // The answer begins at 5 and more stands before it. So 6 goes because it is missing, while 3 and
  // 4 are older than the answer reaches and stay.
  expect(list.update(answer([sent(5), sent(7), sent(8)], true), [])).toBe(true);
  expect(namesOf(list)).toEqual([3, 4, 5, 7, 8]);
  expect(list.messages[0]).toBe(three);
  expect(list.update(answer([sent(5), sent(7), sent(8)], true), [])).toBe(false);

  list.addOlder(answer([sent(2)]));
  // This answer says that there is more before 5, but the list already goes back to 2, where the
  // last page ended. So canLoadMore stays false.
  list.update(answer([sent(5), sent(7), sent(8)], true), []);
  expect(list.canLoadMore).toBe(false);
});

test('nothing is missing between what was shown and what the user has sent, however much has come meanwhile', () => {
  const list = new AddonMessagesMessageList(() => false);
  const { timecreated, ...own } = sent(9, ME, NOON, 'a');
  list.update(answer([sent(1), sent(2)], true), [{ ...own, timecreated: timecreated * 1000 }]);
  expect([namesOf(list), list.newestId]).toEqual([[1, 2, 9], 2]);
  // The newest fetched id was 2, and this answer begins at 8, so 3 to 7 may be missing: 1 and 2
  // go. Had the user's own 9 counted as newestId, they would have stayed next to 8 with a gap
  // between.
  list.update(answer([sent(8), sent(9, ME, NOON, 'a')], true), []);
  expect(namesOf(list)).toEqual([8, 9]);
});

test('days, authors and tails show where a run of messages begins and ends', () => {
  const list = new AddonMessagesMessageList((userId) => userId !== ME);
  list.update(answer([sent(1), sent(2), sent(3, 4), sent(4, ME), sent(5, 2), sent(6, 2, NOON + DAY)]), []);
  const flags = (name: 'showDate' | 'showUserData' | 'showTail') =>
    list.messages.filter((message) => message[name]).map(({ id }) => id);

  expect(flags('showDate')).toEqual([1, 6]);
  // Message 4 begins a run too, but the callback names no author for ME. Message 6 has the same
  // author as 5, yet its new day begins another run.
  expect(flags('showUserData')).toEqual([1, 3, 5, 6]);
  expect(flags('showTail')).toEqual([2, 3, 4, 5, 6]);
});
