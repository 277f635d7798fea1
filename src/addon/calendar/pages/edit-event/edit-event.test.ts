// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';

import { CoreFeaturesProvider } from '@providers/features';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams, CorePageVisibility } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, inServices, useKeysAsTexts } from '../../../../testing/services';
import { AddonCalendarModule } from '../../calendar.module';
import { AddonCalendarProvider } from '../../providers/calendar';
import { AddonCalendarOfflineProvider } from '../../providers/offline';
import { AddonCalendarEditEventPage } from './edit-event';

test('the form of an event that is given up elsewhere closes, and would not add it again', async () => {
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  const site = await PracticeSite.start({ content: ['addon/calendar'] });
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
  const item = await offline.keep({ ...work, eventid: -5, data: { ...work.data, name: 'Buy strings' } });

  const page = inServices(services, () => new AddonCalendarEditEventPage());
  page.ngOnInit();
  await vi.waitFor(() => expect(page.eventForm).toMatchObject({ isWaiting: true, value: { eventid: -5 } }));
  await offline.remove(item);
  await vi.waitFor(() => expect(remove).toHaveBeenCalledWith('form'));
  await site.stop();
});
