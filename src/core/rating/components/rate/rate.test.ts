// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';

import { CoreAppProvider } from '@providers/app';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, inServices } from '../../../../testing/services';
import { allowRatings } from '../../practice';
import { CoreRatingModule } from '../../rating.module';
import { CoreRatingRateComponent } from './rate';

/**
 * The same place as the inputs of the component below give, so that both devices rate one item.
 */
const PLACE = { contextlevel: 'module', instanceid: 7, component: 'test', area: 'post', itemid: 1 };

allowRatings('test', 'post', (_place, { world }) => ({
  author: world.getUser('ada')!.id,
  assessed: 1,
  scale: 100,
  rate: true,
  viewAggregate: true,
  viewAll: true,
}));

test('a rating from a device that was offline replaces none that was given later', async () => {
  const site = await PracticeSite.start();
  const rateOnLaptop = (rating: number) => site.callAs('mina', 'core_rating_rate_item', { ...PLACE, rating });
  // Lists the ratings themselves, as text. A single entry shows that a new rating has replaced the
  // user's former one and wasn't added to it.
  const counting = async () =>
    (await site.callAs('ada', 'core_rating_get_ratings', PLACE)).ratings.map(({ rating }) => rating);

  const services = createServices();
  services.get(CoreFeaturesProvider).add([CoreRatingModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  const siteId = await sites.newSite(siteUrl, token);
  // No template is drawn here, so the inputs are assigned and `ngOnChanges` is called by hand.
  // That is also why the scale can do without choices.
  const phone = inServices(services, () => new CoreRatingRateComponent());
  Object.assign(phone, {
    ratingInfo: {
      component: 'test',
      area: 'post',
      canviewall: true,
      scales: [{ id: 100, items: [] }],
      items: [{ id: 1, canrate: true, rating: null, canviewaggregate: true, count: 0 }],
    },
    contextLevel: 'module',
    instanceId: 7,
    itemId: 1,
    scaleId: 100,
  });
  phone.ngOnChanges();
  // Until a value is mocked, the spy passes calls on to the real method.
  const isOnline = vi.spyOn(services.get(CoreAppProvider), 'isOnline');
  const rate = (rating: number) => {
    // Sets the field before the call, as the template's `ngModel` does. The method reads it before
    // it first waits, so 10, 20 and 30 each travel with their own call.
    phone.rating = rating;

    return phone.userRatingChanged();
  };
  const connect = async () => {
    isOnline.mockReturnValue(true);
    await services.get(CoreOfflineQueue).sendAll(siteId);
  };

  // Whoever taps quickly gets what they have tapped last.
  await Promise.all([rate(10), rate(20), rate(30)]);
  await connect();
  expect(await counting()).toEqual(['30']);

  isOnline.mockReturnValue(false);
  await rate(40);
  await rate(50);
  // Given after 40 and 50 but sent before them: the order of giving has to decide, not the order
  // of arrival.
  await rateOnLaptop(90);
  await connect();
  expect(await counting()).toEqual(['90']);
  // The field follows through an event whose look-up nobody awaits, so the test has to poll for
  // it.
  await vi.waitFor(() => expect(phone.rating).toBe(90));

  // Who has seen both may choose, and changes that again before the site has heard of it.
  isOnline.mockReturnValue(false);
  // The phone shows 90 by now, so this choice replaces a rating that its user has seen, and the
  // last one, 60, has to win.
  await rate(50);
  await rate(60);
  await connect();
  expect(await counting()).toEqual(['60']);
  await site.stop();
});
