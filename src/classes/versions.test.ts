/*
 * Checks a three-way merge of nested records, and that the user can then take over another's value
 * by its path.
 */
import { expect, test } from 'vitest';

import { mergeVersions, replaceAt } from './versions';

test('what one of two people has changed is kept, and the user decides about the rest', () => {
  const original = { id: 5, event: { name: 'Choir', start: 10, room: 'A', text: { text: 'Bring', format: 1 } } };
  const current = { event: { text: { format: 1, text: 'Bring' }, name: 'Choir', start: 11, room: 'C' } };
  const mine = { id: 5, event: { ...original.event, name: 'Full choir', room: 'B' } };

  // Only the room was changed by both, from A to B and C; the text differs merely in field order,
  // which counts as no change.
  const { value, theirs } = mergeVersions(mine, original, current);
  expect(value).toEqual({ id: 5, event: { ...original.event, name: 'Full choir', start: 11, room: 'B' } });
  expect(theirs).toEqual({ 'event.room': 'C' });
  expect(replaceAt(value, 'event.room', 'C').event).toMatchObject({ name: 'Full choir', room: 'C' });
});
