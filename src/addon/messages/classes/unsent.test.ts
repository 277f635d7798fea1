/*
 * Checks where unsent messages show up among the conversations of a section. The same items are
 * passed for each section, while the conversations are divided differently between the section's
 * own and those elsewhere. What counts is the order of the rows, their names and their last
 * messages.
 */
import { expect, test } from 'vitest';

import type { AddonMessagesOfflineMessage, AddonMessagesWork } from '../providers/offline';
import type { AddonMessagesConversationRecord } from '../server';
import { withUnsent } from './unsent';

/**
 * The time is in milliseconds, whereas lastmessagedate is in seconds: 50_000 here is compared as
 * 50.
 */
const item = (time: number, work: Partial<AddonMessagesWork>) => ({ time, work }) as AddonMessagesOfflineMessage;
const conversation = (id: number, userId?: number) =>
  ({
    id,
    name: `Conversation ${id}`,
    type: userId ? 1 : 2,
    otherUser: userId && { id: userId },
    lastmessage: 'old',
    lastmessagedate: id,
  }) as AddonMessagesConversationRecord;

test('each conversation shows its latest unsent message, in its own section only', () => {
  const [withSix, withSeven, group] = [conversation(1, 6), conversation(2, 7), conversation(3)];
  // Its last message is from second 5 and the item for user 10 from second 3, so 'old' has to
  // stay.
  const busy = conversation(5, 10);
  const items = [
    item(50_000, { touserid: 6, smallmessage: 'first' }),
    item(60_000, { touserid: 6, smallmessage: '<b>' }),
    item(70_000, { touserid: 7, smallmessage: 'to a favourite' }),
    item(80_000, { touserid: 8, smallmessage: 'to somebody new' }),
    item(90_000, { conversationid: 3, text: 'to all', conversation: group }),
    item(40_000, {
      touserid: 9,
      smallmessage: 'to a star',
      conversation: { ...conversation(4, 9), isfavourite: true },
    }),
    // Refused long ago.
    item(3_000, { touserid: 10, smallmessage: 'to a busy one' }),
  ];
  const listed = (...[section, own, elsewhere]: [Parameters<typeof withUnsent>[0], object[], object[]]) =>
    withUnsent(section, own as never, elsewhere as never, items, new Map()).map(({ name, lastmessage }) => [
      name,
      lastmessage,
    ]);

  // Nobody is in the map of people, so user 8 is named by the id, and 80 seconds put that row
  // first. For user 6 the later item wins, with its angle brackets escaped. User 7 is known
  // elsewhere and must not appear here.
  expect(listed('individual', [withSix, busy], [withSeven])).toEqual([
    ['8', 'to somebody new'],
    ['Conversation 1', '&#60;b&#62;'],
    ['Conversation 5', 'old'],
  ]);
  // No list holds conversation 4. It comes from the item itself, whose conversation is marked as a
  // favourite.
  expect(listed('favourites', [withSeven], [withSix, busy])).toEqual([
    ['Conversation 2', 'to a favourite'],
    ['Conversation 4', 'to a star'],
  ]);
  // Its page of the list may never have been loaded.
  expect(listed('group', [], [])).toEqual([['Conversation 3', 'to all']]);
});
