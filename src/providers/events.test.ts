import { beforeEach, describe, expect, it, vi } from 'vitest';

import { createServices } from '../testing/services';
import { CoreEventsProvider } from './events';

describe('CoreEventsProvider', () => {
  let events: CoreEventsProvider;
  let received: unknown[];
  const note = (who: string) => (data: unknown) => void received.push([who, data]);

  beforeEach(() => {
    events = createServices().get(CoreEventsProvider);
    received = [];
  });

  it('gives a site only its own events, and everybody else all of them with the site named', () => {
    events.on('saved', note('a'), 'a');
    events.on('saved', note('all'));
    const data = { id: 1 };

    events.trigger('saved', data, 'a');
    events.trigger('saved', undefined, 'b');
    events.trigger('saved', 'es');
    expect(received).toEqual([
      ['a', { id: 1, siteId: 'a' }],
      ['all', { id: 1, siteId: 'a' }],
      ['all', { siteId: 'b' }],
      ['all', 'es'],
    ]);
    expect(data).toEqual({ id: 1 });
  });

  it('reaches the others when an observer fails, leaves or joins in the middle', () => {
    const error = vi.spyOn(console, 'error').mockImplementation(() => undefined);
    const first = events.on('saved', () => {
      first.off();
      events.on('saved', note('joined'));
      throw new Error('broken');
    });
    events.on('saved', note('last'));

    events.trigger('saved');
    expect(received).toEqual([['last', undefined]]);
    expect(error).toHaveBeenCalled();
    events.trigger('saved');
    expect(received.slice(1)).toEqual([
      ['last', undefined],
      ['joined', undefined],
    ]);
  });
});
