import type { Injector } from '@angular/core';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';

import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices } from '../../../../testing/services';
import { filterByRange } from '../components/events/events';
import { AddonBlockTimelineProvider } from '../providers/timeline';
import { startOfDay } from './timeline';

describe('AddonBlockTimelineProvider', () => {
  let site: PracticeSite;
  let services: Injector;

  beforeEach(async () => {
    site = await PracticeSite.start();
    services = createServices();
    const sites = services.get(CoreSitesProvider);
    const { token } = await sites.getUserToken(site.url, 'mina', 'practice');
    await sites.newSite(site.url, token);
  });

  afterEach(() => site.stop());

  it('gives a course only its own events, in order of time', async () => {
    const provider = services.get(AddonBlockTimelineProvider);
    const all = await provider.getEvents();
    const biology = await provider.getEvents(2);

    expect(all.events.length).toBeGreaterThan(biology.events.length);
    expect(biology.events.every(({ course }) => course.id === 2)).toBe(true);
    expect(all.events.map(({ timesort }) => timesort)).toEqual(all.events.map(({ timesort }) => timesort).sort((a, b) => a - b));
  });

  it('goes on behind the last event of the page before', async () => {
    const provider = services.get(AddonBlockTimelineProvider);
    const { events } = await provider.getEvents();

    expect((await provider.getEvents(undefined, events[2])).events.map(({ id }) => id)).toEqual(
      events.slice(3).map(({ id }) => id),
    );
  });

  it('counts a day from midnight to midnight', () => {
    const at = (timesort: number) => ({ id: timesort, timesort }) as never;
    const today = startOfDay();
    const events = [at(today - 1), at(today), at(startOfDay(1) - 1), at(startOfDay(1))];

    expect(filterByRange(events, today, startOfDay(1)).map(({ timesort }) => timesort)).toEqual([today, startOfDay(1) - 1]);
  });
});
