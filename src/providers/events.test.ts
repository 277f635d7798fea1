import { beforeEach, describe, expect, it, vi } from 'vitest';

import type { CoreEvent } from '@classes/events';

import { createServices } from '../testing/services';
import { CoreEventsProvider } from './events';

const SAVED = 'saved' as CoreEvent<any, [data?: unknown, siteId?: string]>;

describe('CoreEventsProvider', () => {
  let events: CoreEventsProvider;
  let received: unknown[];
  const note = (who: string) => (data: unknown) => void received.push([who, data]);

  beforeEach(() => {
    events = createServices().get(CoreEventsProvider);
    received = [];
  });

  it('gives a site only its own events, and everybody else all of them with the site named', () => {
    events.on(SAVED, note('a'), 'a');
    events.on(SAVED, note('all'));
    const data = { id: 1 };

    events.trigger(SAVED, data, 'a');
    events.trigger(SAVED, undefined, 'b');
    events.trigger(SAVED, 'es');
    expect(received).toEqual([
      ['a', { id: 1, siteId: 'a' }],
      ['all', { id: 1, siteId: 'a' }],
      ['all', { siteId: 'b' }],
      ['all', 'es'],
    ]);
    expect(data).toEqual({ id: 1 });
  });

  it('reaches the others when an observer fails, leaves or joins in the middle, but none that was released', () => {
    const error = vi.spyOn(console, 'error').mockImplementation(() => undefined);
    const first = events.on(SAVED, () => {
      first.off();
      closed.off();
      events.on(SAVED, note('joined'));
      throw new Error('broken');
    });
    const closed = events.on(SAVED, note('closed'));
    events.on(SAVED, note('last'));

    events.trigger(SAVED);
    expect(received).toEqual([['last', undefined]]);
    expect(error).toHaveBeenCalled();
    events.trigger(SAVED);
    expect(received.slice(1)).toEqual([
      ['last', undefined],
      ['joined', undefined],
    ]);
  });
});
