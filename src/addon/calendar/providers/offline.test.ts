import type { Injector } from '@angular/core';
import { expect, test } from 'vitest';

import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../testing/offline-walk';
import { AddonCalendarModule } from '../calendar.module';
import { saveEvent } from '../testing/save-event';
import { AddonCalendarProvider } from './calendar';

const START = 1900000000;

interface Wish {
  username: string;
  device: number;
  name: string;
  eventId: number;
  /** Nothing once the event is deleted. */
  location?: string;
  /** Nobody changes and deletes something in the same moment. */
  busyIn?: Injector;
}

test('whatever goes wrong, the site has each event once, as its user left it', async () => {
  const site = await PracticeSite.start({ content: [] });
  const wishes: Wish[] = [];
  let version = 0;

  await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 300,
    features: [AddonCalendarModule],
    act: async ({ services, username, siteId, device, random, pick }) => {
      const calendar = services.get(AddonCalendarProvider);
      const own = wishes.filter(
        (wish) =>
          wish.username === username &&
          wish.device === device &&
          wish.eventId &&
          wish.location &&
          wish.busyIn !== services,
      );
      const isNew = !own.length || random() < 0.3;
      const wish: Wish = isNew ? { username, device, name: `Event ${++version}`, eventId: 0 } : pick(own);
      wish.busyIn = services;
      if (isNew) {
        wishes.push(wish);
      } else if (random() < 0.3) {
        wish.location = undefined;
        await calendar.deleteEvent(wish.eventId, false, siteId);

        return;
      }
      wish.location = `Room ${++version}`;
      const { event } = await saveEvent(
        services,
        wish.eventId || undefined,
        {
          name: wish.name,
          location: wish.location,
          eventtype: 'user',
          timestart: START,
          description: { text: '', format: 1 },
          duration: 0,
          repeat: false,
        },
        siteId,
      );
      wish.busyIn = undefined;
      // Screens may go on with the first id.
      wish.eventId ||= event.id;
    },
  });

  for (const username of ['mina', 'omar']) {
    const { events } = await site.callAs(username, 'core_calendar_get_month', { year: 2030, month: 3 });
    const wanted = wishes.filter((wish) => wish.username === username && wish.location);
    expect(events.map(({ name, location }) => `${name}: ${location}`).sort()).toEqual(
      wanted.map(({ name, location }) => `${name}: ${location}`).sort(),
    );
  }
  await site.stop();
});
