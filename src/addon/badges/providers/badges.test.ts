/*
 * Runs the badges provider against a practice site and counts the requests for files that reach
 * it.
 */
import { Subject } from 'rxjs';
import { expect, test } from 'vitest';

import { Network } from '@platform/plugins';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../testing/services';
import { AddonBadgesProvider } from './badges';

test('the picture of a badge is kept over mobile data too, and fetched once', async () => {
  const site = await PracticeSite.start({ content: ['addon/badges'] });
  // These subjects never emit, so the connection stays cellular for the whole test.
  const changes = () => new Subject();
  const services = createServices([
    { provide: Network, useValue: { type: 'cellular', onChange: changes, onConnect: changes, onDisconnect: changes } },
  ]);
  useKeysAsTexts(services);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  const siteId = await sites.newSite(siteUrl, token);
  const provider = services.get(AddonBadgesProvider);
  const [badge] = await provider.getIssuedBadges(0, site.world.getUser('mina')!.id);
  const files = services.get(CoreFilepoolProvider);

  await provider.keepPicture(badge);
  // `keepPicture` only puts the file into a queue, so the test waits until it has a local address.
  // A lookup that fails counts as not there yet.
  await expect.poll(() => files.getInternalUrlByUrl(siteId, badge.badgeurl!).catch(() => '')).not.toBe('');
  // The state is no longer `NOT_DOWNLOADED`, so this call must not queue anything.
  await provider.keepPicture(badge);
  expect(site.fileRequests).toHaveLength(1);
  await site.stop();
});
