// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest';

import { CoreFeaturesProvider } from '@providers/features';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams, CorePageVisibility } from '@providers/nav/page-view';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, inServices, useKeysAsTexts } from '../../../../testing/services';
import { AddonCalendarModule } from '../../calendar.module';
import { calendarOf } from '../../practice';
import { AddonCalendarProvider } from '../../providers/calendar';
import { AddonCalendarOfflineProvider } from '../../providers/offline';
import { AddonCalendarEditEventPage } from './edit-event';

let site: PracticeSite;

afterEach(() => site.stop());

/** Opens the form of an event that waits on the device. */
async function open() {
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  site = await PracticeSite.start({ content: ['addon/calendar'] });
  const shown = new CorePageVisibility();
  shown.setShown(true);
  const remove = vi.fn();
  const services = createServices([
    { provide: CoreNavParams, useValue: new CoreNavParams({ eventId: -5 }) },
    { provide: CoreNavController, useValue: { getActive: () => 'form', remove } },
    { provide: CorePageVisibility, useValue: shown },
  ]);
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([AddonCalendarModule]);
  const sites = services.get(CoreSitesProvider);
  await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
  const { work } = await services.get(AddonCalendarProvider).getWork(undefined, sites.getCurrentSiteId());
  const offline = services.get(AddonCalendarOfflineProvider);
  const data = { ...work.data, name: 'Buy strings', eventtype: 'user', timestart: 1, timedurationuntil: 1 };
  const item = await offline.keep({ ...work, eventid: -5, data });

  const page = inServices(services, () => new AddonCalendarEditEventPage());
  page.ngOnInit();
  await vi.waitFor(() => expect(page.eventForm).toMatchObject({ isWaiting: true, value: { eventid: -5 } }));

  return { services, offline, item, page, remove };
}

test('the form of an event that is given up elsewhere closes, and would not add it again', async () => {
  const { offline, item, remove } = await open();
  await offline.remove(item);
  await vi.waitFor(() => expect(remove).toHaveBeenCalledWith('form'));
});

test('what is written in an event after it was sent stays in its form, and changes that event', async () => {
  const { services, page } = await open();
  const { content, eventForm } = page;
  await services.get(CoreOfflineQueue).sendAll();
  await vi.waitFor(() => expect(eventForm.isWaiting).toBe(false));
  eventForm.value.data.name = 'Buy two strings';
  eventForm.noticeChanges();
  await content.reload(true);
  expect(eventForm.value.data.name).toBe('Buy two strings');
  expect(await eventForm.save()).toBe(true);
  expect(
    calendarOf(site.world)
      .map(({ name }) => name)
      .filter((name) => name.startsWith('Buy')),
  ).toEqual(['Buy two strings']);
});
