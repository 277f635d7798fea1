import type { Injector } from '@angular/core';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { CoreNetworkError, CoreRefusedError } from '@classes/errors';

import { createServices, inServices } from '../../testing/services';
import { CoreEventsProvider } from '../events';
import { CorePageVisibility } from '../nav/page-view';
import type { CoreOfflineItem } from '../offline/item';
import { CoreOfflineEvents } from '../offline/events';
import { CoreDomUtilsProvider } from '../utils/dom';
import { CoreListLoader, type CoreListPart, goOnWithDownload, windowAt } from './list-loader';
import { type CoreLoad, CoreLoader } from './loader';

let services: Injector;
let page: CorePageVisibility;
const dialogs = () => vi.mocked(services.get(CoreDomUtilsProvider).showErrorModalDefault);

beforeEach(() => {
  page = new CorePageVisibility();
  page.setShown(true);
  services = createServices([{ provide: CorePageVisibility, useValue: page }]);
  vi.spyOn(console, 'warn').mockReturnValue();
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

describe('a loader', () => {
  /** What was asked, in this order, and how each answer comes. */
  const asked: { load: CoreLoad; answer(value: string): void; fail(error: Error): void }[] = [];
  let loader: CoreLoader<string, { order: string }>;
  let changesAt: number[];
  let isEdited: boolean;
  const settle = () => new Promise((resolve) => setTimeout(resolve));

  beforeEach(() => {
    asked.length = 0;
    isEdited = false;
    changesAt = [];
    loader = inServices(
      services,
      () =>
        new CoreLoader<string, { order: string }>({
          choices: { order: 'newest' },
          changesAt: () => changesAt,
          fetch: (load) => new Promise((answer, fail) => asked.push({ load, answer, fail })),
          isEmpty: (value) => !value,
          isEdited: () => isEdited,
          reloadOn: [CoreEventsProvider.SITE_UPDATED],
          errorMessage: 'failed',
        }),
    );
  });

  it('shows the answer to the last request, whichever comes first', async () => {
    void loader.load();
    void loader.reload();
    asked[1].answer('new');
    await settle();
    asked[0].answer('old');
    await settle();

    expect(loader.value).toBe('new');
  });

  it('asks the site when the user comes back from where what is shown may have changed', async () => {
    const fetch = vi.fn(async () => 'here');
    const invalidate = vi.fn(async () => undefined);
    const options = { fetch, invalidate, reloadOnReturn: true, errorMessage: 'failed' };
    await inServices(services, () => new CoreLoader<string>(options)).load();
    page.setShown(false);
    expect(fetch).toHaveBeenCalledTimes(1);
    page.setShown(true);
    await settle();

    expect(invalidate).toHaveBeenCalledTimes(1);
    expect(fetch).toHaveBeenCalledTimes(2);
  });

  it('says in place why there is nothing, and in a dialog when the user has asked for what is newer', async () => {
    void loader.load();
    asked[0].fail(new Error('No connection'));
    await settle();
    expect(loader).toMatchObject({ loaded: true, error: new Error('No connection') });

    void loader.tryAgain();
    expect(loader).toMatchObject({ loaded: false, error: undefined });
    asked[1].answer('here');
    await settle();

    void loader.reload();
    asked[2].fail(new Error('Nobody has asked'));
    await settle();
    expect(dialogs()).not.toHaveBeenCalled();

    const complete = vi.fn();
    void loader.refresh({ complete });
    await settle();
    asked[3].fail(new Error('Still no connection'));
    await settle();
    expect(dialogs()).toHaveBeenCalledWith(new Error('Still no connection'), 'failed', true);
    expect(complete).toHaveBeenCalled();
    expect(loader).toMatchObject({ value: 'here', error: undefined });
  });

  it('asks again after a new login, also for what has half loaded: some of it may have been refused', async () => {
    void loader.load();
    services.get(CoreEventsProvider).trigger(CoreEventsProvider.SESSION_RENEWED, {}, loader.siteId);
    asked[0].answer('half');
    await settle();
    asked[1].answer('whole');
    await settle();
    expect(loader.value).toBe('whole');
  });

  it('drops what was asked for another filter', async () => {
    void loader.load();
    void loader.restart();
    asked[0].answer('old filter');
    await settle();
    expect(loader).toMatchObject({ loaded: false, value: undefined });

    asked[1].answer('');
    await settle();
    expect(loader).toMatchObject({ loaded: true, isEmpty: true });
  });

  it('brings back what was seen when another order can not be read, and tells the user', async () => {
    void loader.choose({ order: 'oldest' });
    asked[0].answer('old ones first');
    await settle();
    void loader.choose({ order: 'unread' });
    void loader.choose({ order: 'name' });
    expect(asked.map(({ load }) => load.choices)).toEqual([
      { order: 'oldest' },
      { order: 'unread' },
      { order: 'name' },
    ]);
    expect(loader).toMatchObject({ loaded: false, value: undefined });

    asked[1].fail(new Error('No connection'));
    asked[2].fail(new Error('No connection'));
    await settle();
    expect(loader).toMatchObject({
      loaded: true,
      error: undefined,
      value: 'old ones first',
      choices: { order: 'oldest' },
    });
    expect(dialogs()).toHaveBeenCalledTimes(1);
  });

  it('takes away what the site no longer shows to the user, but not what the user is writing', async () => {
    const refusal = new CoreRefusedError('requireloginerror', 'You have left');
    void loader.load();
    asked[0].answer('grades');
    await settle();
    isEdited = true;
    void loader.refresh();
    await settle();
    asked[1].fail(refusal);
    await settle();
    expect(loader.value).toBe('grades');

    isEdited = false;
    void loader.reload();
    asked[2].fail(refusal);
    await settle();
    expect(loader).toMatchObject({ value: undefined, error: refusal });
  });

  it('reads again when the user is back, when something opens, and when the day ends', async () => {
    vi.useFakeTimers({ now: new Date(2026, 5, 1, 23, 0) });
    changesAt = [new Date(2026, 5, 1, 23, 30).getTime() / 1000];
    const countWhile = async (minutes: number, isAway = false) => {
      if (isAway) {
        page.setShown(false);
      }
      await vi.advanceTimersByTimeAsync(minutes * 60000);
      if (isAway) {
        page.setShown(true);
      }
      const now = asked.splice(0);
      now.forEach(({ answer }) => answer('here'));
      await vi.advanceTimersByTimeAsync(0);

      return now.length;
    };

    void loader.load();
    expect(await countWhile(0)).toBe(1);
    expect([await countWhile(1 / 60, true), await countWhile(12, true)]).toEqual([0, 1]);
    expect([await countWhile(17), await countWhile(2)]).toEqual([0, 1]);
    expect([await countWhile(28), await countWhile(2)]).toEqual([0, 1]);
  });

  it('keeps what the user has changed when an answer comes that does not know of it', async () => {
    void loader.load();
    asked[0].answer('unread');
    await settle();
    void loader.reload();
    loader.changeAnswer(() => (loader.value = 'read'));
    asked[1].answer('unread');
    await settle();
    expect(loader.value).toBe('read');

    asked[2].answer('read, and one more');
    await settle();
    expect(loader.value).toBe('read, and one more');
  });

  it('leaves what the user is changing alone until the user asks for something newer', async () => {
    void loader.load();
    asked[0].answer('here');
    await settle();
    void loader.reload();
    isEdited = true;
    asked[1].answer('newer');
    void loader.reload();
    await settle();
    expect([loader.value, asked.length]).toEqual(['here', 2]);

    void loader.refresh();
    await settle();
    asked[2].answer('newest');
    await settle();
    expect(loader.value).toBe('newest');
  });

  it('follows the events that it names, once it has begun', async () => {
    const events = services.get(CoreEventsProvider);
    events.trigger(CoreEventsProvider.SITE_UPDATED, {}, loader.siteId);
    expect(asked).toHaveLength(0);

    void loader.load();
    events.trigger(CoreEventsProvider.SITE_UPDATED, {}, loader.siteId);
    expect(asked).toHaveLength(2);

    asked[1].answer('all sections');
    await settle();
    events.trigger(CoreEventsProvider.LANGUAGE_CHANGED, 'de');
    expect(asked).toHaveLength(3);

    // Another tab of the browser gives the data back.
    events.trigger(CoreOfflineEvents.SETTLED, { component: '', syncId: '' }, loader.siteId);
    await settle();
    expect(asked).toHaveLength(4);
  });

  it('asks a silent site again once that answers anything, and does no more by itself', async () => {
    const answersAgain = () =>
      services.get(CoreEventsProvider).trigger(CoreEventsProvider.SITE_ANSWERS_AGAIN, {}, loader.siteId);
    void loader.load();
    asked[0].fail(new CoreNetworkError('Too slow', undefined, true));
    await settle();
    answersAgain();
    expect(asked).toHaveLength(2);

    asked[1].fail(new CoreNetworkError('Still too slow', undefined, true));
    await settle();
    answersAgain();
    expect(asked).toHaveLength(2);

    void loader.tryAgain();
    asked[2].fail(new CoreNetworkError('This is no answer'));
    await settle();
    answersAgain();
    expect(asked).toHaveLength(3);
  });

  it('follows changes only while its page is on the screen, and then once', async () => {
    void loader.load();
    asked[0].answer('here');
    await settle();
    page.setShown(false);
    void loader.reload(true);
    void loader.reload();
    expect(asked).toHaveLength(1);

    page.setShown(true);
    await settle();
    expect(asked).toHaveLength(2);
  });

  it('follows once when the site has several newer answers', async () => {
    void loader.load();
    const { preSets } = asked[0].load;
    expect(preSets.onNewer).toBeTruthy();
    asked[0].answer('stored');
    preSets.onNewer!();
    preSets.onNewer!();
    await vi.waitFor(() => expect(asked).toHaveLength(2));
    asked[1].answer('newer');
    await settle();

    expect(loader.value).toBe('newer');
    expect(asked[1].load.preSets.onNewer).toBeUndefined();
  });
});

describe('own work among what the site has said', () => {
  const change = { component: 'Notes', syncId: 1 };
  let items: CoreOfflineItem[];
  let answers: ((value: string) => void)[];
  let loader: CoreLoader<string, unknown, string>;
  const settle = () => new Promise((resolve) => setTimeout(resolve, 5));
  const tell = async (event: typeof CoreOfflineEvents.CHANGED, more = {}) => {
    services.get(CoreEventsProvider).trigger(event, { ...change, ...more }, loader.siteId);
    await settle();
  };
  const note = (text: string, more: Partial<CoreOfflineItem> = {}) =>
    ({ localId: -1, work: { text }, isSaved: true, ...more }) as CoreOfflineItem;

  beforeEach(async () => {
    items = [];
    answers = [];
    const offline = {
      component: 'Notes',
      getItems: async (_id?: number, _siteId?: string, since = Infinity) =>
        items.filter(({ takenAt = Infinity }) => takenAt === Infinity || takenAt > since),
    };
    loader = inServices(
      services,
      () =>
        new CoreLoader<string, unknown, string>({
          fetch: () => new Promise((answer) => answers.push(answer)),
          addOwnWork: async (answer, { getItems }) =>
            [answer, ...(await getItems(offline, 1)).map(({ work }) => (work as { text: string }).text)].join(),
          errorMessage: 'failed',
        }),
    );
    void loader.load();
    answers[0]('site');
    await settle();
  });

  it('stands there at once, without asking the site', async () => {
    items = [note('mine')];
    await tell(CoreOfflineEvents.CHANGED);

    expect(loader.value).toBe('site,mine');
    expect(answers).toHaveLength(1);
  });

  it('stays when the site has taken it, until an answer has come that was asked for afterwards', async () => {
    void loader.reload();
    await settle();
    items = [note('mine', { isTaken: true, takenAt: performance.now() })];
    await settle();
    await tell(CoreOfflineEvents.CHANGED);
    expect(loader.value).toBe('site,mine');

    await tell(CoreOfflineEvents.SETTLED);
    answers[1]('old');
    await settle();
    expect(loader.value).toBe('old,mine');

    answers.slice(2).forEach((answer) => answer('with mine'));
    await settle();
    expect(loader.value).toBe('with mine');
    expect(answers.length).toBeLessThan(5);
  });

  it('counts as taken at once, and the site is only asked when the rest was sent too', async () => {
    items = [note('mine', { isTaken: true, takenAt: performance.now() })];
    await tell(CoreOfflineEvents.CHANGED, { isUnderWay: true });
    expect(loader.value).toBe('site,mine');
    expect(answers).toHaveLength(1);

    await tell(CoreOfflineEvents.SETTLED);
    expect(answers).toHaveLength(2);
  });

  it('is seen while its page is behind another one', async () => {
    page.setShown(false);
    items = [note('mine')];
    await tell(CoreOfflineEvents.CHANGED);

    expect(loader.value).toBe('site,mine');
  });
});

describe('a list', () => {
  /** What the site has. */
  let rows: number[];
  let list: CoreListLoader<number>;
  const answer = async ({ from, count }: { from: number; count: number }): Promise<CoreListPart<number>> => ({
    items: rows.slice(from, from + count),
    canLoadMore: from + count < rows.length,
  });
  const fetch = vi.fn(answer);

  beforeEach(async () => {
    fetch.mockReset();
    fetch.mockImplementation(answer);
    rows = Array.from({ length: 95 }, (_, index) => index);
    list = inServices(
      services,
      () => new CoreListLoader<number>({ fetch, id: (row) => row, pageSize: 20, errorMessage: 'failed' }),
    );
    await list.load();
  });

  const loadAll = async (): Promise<void> => {
    for (let pages = 0; list.canLoadMore && pages < 20; pages++) {
      await list.loadMore();
    }
  };

  it('asks for no page twice while nothing changes', async () => {
    await loadAll();

    expect(list.items).toEqual(rows);
    expect(fetch.mock.calls.length).toBeLessThan(8);
  });

  it.each<[string, () => void]>([
    ['one has gone', () => rows.splice(3, 1)],
    ['most of them have gone', () => rows.splice(0, 45)],
    ['the last known ones have gone', () => rows.splice(15, 10)],
    ['one was added', () => rows.unshift(1000)],
    ['more than a page was added', () => rows.unshift(...Array.from({ length: 50 }, (_, index) => 1000 + index))],
    ['one has moved to the top', () => rows.unshift(...rows.splice(60, 1))],
  ])('skips no row, and shows none twice, when %s between two pages', async (_, change) => {
    await list.loadMore();
    change();
    await loadAll();

    expect(list.items).toEqual(rows);
  });

  it('shows the pages that are stored when the connection is gone, also of different days', async () => {
    const stored = [...rows];
    rows.unshift(1000);
    await list.refresh();
    fetch.mockImplementation(async ({ from, count }) => {
      if (!from) {
        throw new Error('No connection');
      }

      return { items: stored.slice(from, from + count), canLoadMore: from + count < stored.length };
    });
    await loadAll();

    expect(list.items).toEqual(rows);
  });

  it('keeps its length when it follows a change, and begins anew when the user refreshes', async () => {
    await list.loadMore();
    const { length } = list.items;
    rows.unshift(1000);
    await list.reload();
    expect(list.items).toEqual(rows.slice(0, length));

    await list.refresh();
    expect(list.items).toEqual(rows.slice(0, 20));
  });

  describe('of a site that gives only so many rows at once', () => {
    const MOST = 30;
    const answerPart = async ({ from, count }: { from: number; count: number }): Promise<CoreListPart<number>> => {
      const items = rows.slice(from, from + Math.min(count, MOST));

      return { items, canLoadMore: from + items.length < rows.length };
    };

    beforeEach(async () => {
      fetch.mockImplementation(answerPart);
      for (let page = 0; page < 3; page++) {
        await list.loadMore();
      }
      fetch.mockClear();
    });

    it('keeps its length when it is read again, and when others have added a row', async () => {
      const { length } = list.items;
      expect(length).toBeGreaterThan(2 * MOST);
      await list.reload();
      expect(list.items).toEqual(rows.slice(0, length));
      // One of them is for the next start.
      expect(fetch).toHaveBeenCalledTimes(4);

      rows.unshift(1000);
      await list.loadMore();
      expect(list.items.length).toBeGreaterThan(length);
      await loadAll();
      expect(list.items).toEqual(rows);
    });

    it.each<[string, () => void]>([
      ['some have gone', () => rows.splice(3, 5)],
      ['most have gone', () => rows.splice(20, 70)],
      ['one was added', () => rows.unshift(1000)],
      ['one has moved to the top', () => rows.unshift(...rows.splice(50, 1))],
    ])('skips no row, and shows none twice, when %s between two parts', async (_, change) => {
      const { length } = list.items;
      fetch.mockImplementationOnce(async (load) => {
        const part = await answerPart(load);
        change();

        return part;
      });
      await list.reload();

      expect(list.items).toEqual(rows.slice(0, length));
    });

    it('is read to an end when it changes all the time, and when the site promises rows that it does not give', async () => {
      const { length } = list.items;
      let added = 1000;
      fetch.mockImplementation((load) => {
        rows.unshift(added++);

        return answerPart(load);
      });
      await list.reload();
      expect(new Set(list.items).size).toBe(length);

      fetch.mockImplementation(async (load) => ({ items: rows.slice(0, MOST).slice(load.from), canLoadMore: true }));
      await list.reload();
      expect(list).toMatchObject({ items: rows.slice(0, MOST), canLoadMore: false });
    });

    it('stays as it is when the connection breaks on the way, and asks no further for what was left', async () => {
      const { items } = list;
      fetch.mockImplementation(async (load) => {
        if (load.from) {
          throw new Error('No connection');
        }

        return answerPart(load);
      });
      await list.reload();
      expect(list.items).toBe(items);

      fetch.mockClear();
      const reloaded = list.reload();
      rows = [500, 501];
      await Promise.all([reloaded, list.restart()]);
      expect(list.items).toEqual([500, 501]);
      expect(fetch.mock.calls.filter(([{ from }]) => from)).toEqual([]);
    });
  });

  it.each([20, 100])('is read to its end where the site gives %i rows at once, and 50 are asked for', async (most) => {
    rows = Array.from({ length: 300 }, (_, index) => index);
    fetch.mockImplementation(async ({ from, count }) => {
      const items = rows.slice(from, from + Math.min(count, most));

      return { items, canLoadMore: from + items.length < rows.length };
    });
    list = inServices(
      services,
      () => new CoreListLoader<number>({ fetch, id: (row) => row, pageSize: 50, errorMessage: 'failed' }),
    );
    await list.load();
    for (let pages = 0; list.canLoadMore && pages < 300; pages++) {
      await list.loadMore();
    }
    expect(list.items).toEqual(rows);
    rows.unshift(1000);
    await list.reload();
    expect(list.items).toEqual(rows.slice(0, 300));
  });

  it('counts only the rows of the site when own ones stand among them', async () => {
    list = inServices(
      services,
      () =>
        new CoreListLoader<number>({
          fetch,
          addOwnWork: async (part) => ({ ...part, items: [-2, -1, ...part.items] }),
          id: (row) => row,
          pageSize: 20,
          errorMessage: 'failed',
        }),
    );
    await list.load();
    await loadAll();

    expect(list.items).toEqual([-2, -1, ...rows]);
  });

  it('keeps its rows when a further page fails, and leaves the next try to the user', async () => {
    fetch.mockRejectedValueOnce(new Error('No connection'));
    const complete = vi.fn();
    await list.loadMore(complete);

    expect(complete).toHaveBeenCalledTimes(1);
    expect(list).toMatchObject({ loadMoreError: true, canLoadMore: true });
    expect(list.items).toHaveLength(20);

    await list.loadMore();
    expect(list.loadMoreError).toBe(false);
    expect(list.items.length).toBeGreaterThan(30);
  });

  it('leaves out no row when its next pages are stored ones from before the newest rows', async () => {
    const stored = [...rows];
    rows.unshift(1000, 1001, 1002);
    await list.reload();
    fetch.mockImplementation(async ({ from, count }) => {
      if (count > 20) {
        throw new Error('No connection');
      }

      return { items: stored.slice(from, from + count), canLoadMore: from + count < stored.length };
    });
    await loadAll();

    expect(list.items).toHaveLength(rows.length);
    expect(new Set(list.items)).toEqual(new Set(rows));
  });

  it('has the next page, too, when it was read again while the site was asked for that', async () => {
    fetch.mockImplementationOnce(async (load) => {
      const part = await answer(load);
      rows.unshift(1000);
      await list.reload();

      return part;
    });
    await list.loadMore();

    expect(list.items.length).toBeGreaterThan(30);
    expect(list.items).toEqual(rows.slice(0, list.items.length));
  });

  it('adds no page of another filter', async () => {
    const more = list.loadMore();
    rows = [500, 501];
    const restarted = list.restart();
    await Promise.all([more, restarted]);

    expect(list.items).toEqual([500, 501]);
  });

  it('ends when a site has nothing more, whatever it says', async () => {
    fetch.mockImplementation(async () => ({ items: rows.slice(0, 20), canLoadMore: true }));
    await list.loadMore();

    expect(list.canLoadMore).toBe(false);
  });
});

it.each<[string, number[], number, number[]]>([
  ['one was deleted', [1, 3, 4], 8, [1, 3, 4, 5, 6, 7, 8, 9]],
  ['one stands further down', [1, 3, 4], 9, [1, 3, 4, 2, 5, 6, 7, 8, 9]],
  ['the last one there has come from further down', [1, 2, 8], 9, [1, 2, 8, 3, 4, 5, 6, 7, 9]],
  ['the last one there is new', [1, 2, 10], 10, [1, 2, 10, 3, 4, 5, 6, 7, 8, 9]],
  ['all others were deleted', [1, 2, 4], 3, [1, 2, 4]],
])('goes on from a newer page with what was downloaded when %s', (_, items, total, all) => {
  const page = { items, total, canLoadMore: items.length < total };

  expect(goOnWithDownload(page, [1, 2, 3, 4, 5, 6, 7, 8, 9], (row) => row)).toEqual(all);
});

it('asks for pages of a list that begin where the last one ended, in sizes of about a page', () => {
  for (const size of [10, 20, 50]) {
    for (let position = 1; position < 2000; position++) {
      const { from, count, page } = windowAt(position, size);
      expect(from).toBe(page * count);
      expect(from).toBeLessThanOrEqual(position);
      expect(from + count).toBeGreaterThan(position + 1);
      expect(count).toBeLessThanOrEqual(size + 1);
    }
  }
});
