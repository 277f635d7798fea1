/*
 * Runs the helper against two practice sites, each with a completion that could not be sent. One
 * site then stalls while the other answers, which shows that accounts don't wait for each other
 * and that a finished one is forgotten. All of it happens after signing out.
 */
import { expect, test, vi } from 'vitest';

import { CoreCourseModule } from '@core/course/course.module';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreAppearanceProvider } from '@providers/appearance';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreOfflineFeatures } from '@providers/offline/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../testing/services';
import { CoreSettingsHelper } from './helper';

const COURSE = 2;

test('accounts are synchronised side by side, also while nobody is signed in, and a failure says why', async () => {
  // The helper injects this provider, but the test changes neither text size nor colours, so an
  // empty object will do.
  const services = createServices([{ provide: CoreAppearanceProvider, useValue: {} }]);
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([CoreCourseModule]);
  // Fetched only to have it created; the result is not used.
  services.get(CoreOfflineFeatures);
  const helper = services.get(CoreSettingsHelper);
  const sites = services.get(CoreSitesProvider);
  const [silent, quick] = await Promise.all([PracticeSite.start(), PracticeSite.start()]);
  // Taken from one site but used on both, so their worlds must start alike.
  const [module] = silent.world.getModules('page', [COURSE]).filter(({ completion }) => completion === 1);
  const work = async (site: PracticeSite): Promise<string> => {
    const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
    const siteId = await sites.newSite(siteUrl, token);
    // Only after signing in, which needs a site that answers. From here on the completion can't be
    // sent.
    site.faults.set('*', { kind: 'drop' });
    await services.get(CoreCourseProvider).markCompletedManually(module.id, true, COURSE, siteId);

    return siteId;
  };
  const silentId = await work(silent);
  const quickId = await work(quick);
  await sites.logout();

  await expect(helper.synchronizeSite(false, quickId)).rejects.toMatchObject({ message: expect.any(String) });
  silent.faults.set('*', { kind: 'stall' });
  quick.faults.clear();
  // Not awaited, as the site stalls. The `catch` keeps a late rejection from going unhandled.
  const waiting = helper.synchronizeSite(false, silentId).catch(() => undefined);
  await helper.synchronizeSite(false, quickId);
  expect(helper.getSiteSyncPromise(quickId)).toBeUndefined();
  expect(helper.getSiteSyncPromise(silentId)).toBeDefined();
  const mina = quick.world.getUser('mina')!.id;
  await vi.waitFor(() =>
    expect(quick.world.getCompletion(mina, quick.world.getModule(module.id)!.module)?.state).toBe(1),
  );

  silent.faults.clear();
  // Waits for the stalled run too, so that nothing outlives the test.
  await Promise.all([silent.stop(), quick.stop(), waiting]);
});
