import type { Injector } from '@angular/core';
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';

import { CoreCoursesHelperProvider } from '@core/courses/providers/helper';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreEventsProvider } from '@providers/events';
import { CoreOfflineEvents } from '@providers/offline/events';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { PracticeSite } from '@site/server';

import { createServices, inServices } from '../../../../testing/services';
import { filterByRange } from '../components/events/events';
import { AddonBlockTimelineProvider } from '../providers/timeline';
import type { AddonBlockTimelineEventRecord } from '../server';
import { AddonBlockTimelineComponent, startOfDay } from './timeline';

let services: Injector;

const event = (days: number): AddonBlockTimelineEventRecord =>
  ({
    id: days,
    timesort: startOfDay(days, Date.now()),
    course: { id: 2, fullnamedisplay: '' },
  }) as AddonBlockTimelineEventRecord;

describe('the provider', () => {
  let site: PracticeSite;

  beforeEach(async () => {
    site = await PracticeSite.start();
    services = createServices();
    const sites = services.get(CoreSitesProvider);
    const { token } = await sites.getUserToken(site.url, 'mina', 'practice');
    await sites.newSite(site.url, token);
  });

  afterEach(() => site.stop());

  it('gives courses only their own events, in order of time', async () => {
    const provider = services.get(AddonBlockTimelineProvider);
    const all = await provider.getEvents();
    const byCourse = await provider.getEventsByCourses([2, 3, 5]);

    expect(all.events.map(({ timesort }) => timesort)).toEqual(
      all.events.map(({ timesort }) => timesort).sort((a, b) => a - b),
    );
    expect(byCourse.get(2)).toEqual(await provider.getEvents(2));
    expect([2, 3, 5].flatMap((id) => byCourse.get(id)!.events)).toHaveLength(all.events.length);
    expect(byCourse.get(5)).toEqual({ events: [], canLoadMore: false });
  });

  it('goes on behind the last event of the page before', async () => {
    const provider = services.get(AddonBlockTimelineProvider);
    const { events } = await provider.getEvents();

    expect((await provider.getEvents(undefined, events[2])).events.map(({ id }) => id)).toEqual(
      events.slice(3).map(({ id }) => id),
    );
  });
});

describe('the block', () => {
  let block: AddonBlockTimelineComponent;
  const getEvents = vi.fn();
  /** The site takes these pieces of work, and the block has heard of the last one for a while. */
  const sendWork = (...syncIds: number[]): void => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    for (const syncId of syncIds) {
      services.get(CoreEventsProvider).trigger(CoreOfflineEvents.SETTLED, { component: 'Test', syncId }, '');
      vi.advanceTimersByTime(500);
    }
    vi.runAllTimers();
    vi.useRealTimers();
  };

  beforeEach(() => {
    services = createServices();
    getEvents.mockReset();
    const provider = services.get(AddonBlockTimelineProvider);
    vi.spyOn(provider, 'getEvents').mockImplementation(getEvents);
    vi.spyOn(provider, 'invalidate').mockResolvedValue();
    block = inServices(services, () => new AddonBlockTimelineComponent());
  });

  const load = async (): Promise<void> => {
    block.ngOnInit();
    await vi.waitFor(() => expect(block.loaded).toBe(true));
  };
  const shown = (): number[] =>
    filterByRange(block.timeline.value!.events, block.dataFrom, block.dataTo).map(({ id }) => id);

  it('looks through later pages before it says that nothing is due, and no further than the range', async () => {
    getEvents
      .mockResolvedValueOnce({ events: [event(-9), event(-8)], canLoadMore: true })
      .mockResolvedValueOnce({ events: [event(-7)], canLoadMore: true })
      .mockResolvedValueOnce({ events: [event(3), event(60)], canLoadMore: true });
    await load();

    expect(shown()).toEqual([3]);
    expect(getEvents.mock.calls.map(([, after]) => after?.id)).toEqual([undefined, -8, -7]);
    expect(block['hasMore'](block.timeline.value!)).toBe(false);
  });

  it("keeps its events, and ends the waiting of its list, when more can't be loaded", async () => {
    getEvents
      .mockResolvedValueOnce({ events: [event(1)], canLoadMore: true })
      .mockRejectedValue(new Error('No connection'));
    await load();
    const { events } = block.timeline.value!;
    await block.loadMoreTimeline();

    // The list takes a new record of its events for the end of the load.
    expect(block.timeline.value!.events).not.toBe(events);
    expect(shown()).toEqual([1]);
    expect(services.get(CoreDomUtilsProvider).showErrorModalDefault).toHaveBeenCalledTimes(1);

    await block.doRefresh();
    expect(shown()).toEqual([1]);
  });

  it('stays as long as the user has made it when it is loaded again', async () => {
    getEvents.mockImplementation(async (_, after) =>
      after ? { events: [event(2)], canLoadMore: false } : { events: [event(1)], canLoadMore: true },
    );
    await load();
    await block.loadMoreTimeline();
    await block.timeline.reload();

    expect(getEvents).toHaveBeenCalledTimes(4);
    expect(shown()).toEqual([1, 2]);
  });

  it('asks the site once for all that it has taken together', async () => {
    getEvents.mockResolvedValueOnce({ events: [event(1), event(2)], canLoadMore: false });
    getEvents.mockResolvedValue({ events: [event(2)], canLoadMore: false });
    await load();
    sendWork(7, 8, 9);

    await vi.waitFor(() => expect(shown()).toEqual([2]));
    expect(services.get(AddonBlockTimelineProvider).invalidate).toHaveBeenCalledTimes(1);
    expect(getEvents).toHaveBeenCalledTimes(2);
  });

  it('begins with the courses in which something is due, and leaves them in their order otherwise', async () => {
    getEvents.mockResolvedValue({ events: [], canLoadMore: false });
    const due = new Map([2, 3, 4, 5].map((id) => [id, { events: id % 2 ? [event(id * 10)] : [], canLoadMore: false }]));
    vi.spyOn(services.get(AddonBlockTimelineProvider), 'getEventsByCourses').mockResolvedValue(due);
    vi.spyOn(services.get(CoreCoursesHelperProvider), 'getUserCourses').mockResolvedValue(
      [2, 3, 4, 5].map((id) => ({ id }) as CoreCourseRecord),
    );
    await load();
    block.switchSort('sortbycourses');
    const ids = () => block.courses.map(({ id }) => id);
    await vi.waitFor(() => expect(ids()).toEqual([3, 2, 4, 5]));

    // What is done while the user looks at it moves nothing.
    due.get(3)!.events = [];
    sendWork(7);
    await vi.waitFor(() => expect(block.courses[0].events).toEqual([]));
    expect(ids()).toEqual([3, 2, 4, 5]);

    block.filter = 'next3months';
    block.switchFilter();
    await vi.waitFor(() => expect(ids()).toEqual([5, 2, 3, 4]));
  });

  it('follows the calendar while the application stays open', async () => {
    getEvents.mockResolvedValue({ events: [event(0), event(1), event(31)], canLoadMore: false });
    await load();
    expect(shown()).toEqual([0, 1]);

    vi.useFakeTimers({ now: startOfDay(1, Date.now()) * 1000, toFake: ['Date'] });
    block.ngDoCheck();
    vi.useRealTimers();
    expect(shown()).toEqual([1, 31]);
  });
});

test('a day lasts from midnight to midnight', () => {
  const at = (timesort: number) => ({ id: timesort, timesort }) as never;
  const today = startOfDay(0, Date.now());
  const events = [at(today - 1), at(today), at(startOfDay(1, Date.now()) - 1), at(startOfDay(1, Date.now()))];

  expect(filterByRange(events, today, startOfDay(1, Date.now())).map(({ timesort }) => timesort)).toEqual([
    today,
    startOfDay(1, Date.now()) - 1,
  ]);
});
