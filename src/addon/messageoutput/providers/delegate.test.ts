/*
 * Checks on a running practice site that the delegate finds settings by processor name, and only
 * those of enabled handlers. The site is started once and stopped at the end. The test signs a
 * user in, registers its handlers and waits until they are loaded before it asks for their
 * settings.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';

import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices } from '../../../testing/services';
import { AddonMessageOutputDelegate, type AddonMessageOutputHandlerData } from './delegate';

let site: PracticeSite;

beforeAll(async () => {
  site = await PracticeSite.start();
});
afterAll(() => site.stop());

test('an output has the settings of the handler that is enabled for it', async () => {
  const services = createServices();
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  await sites.newSite(siteUrl, token);
  const delegate = services.get(AddonMessageOutputDelegate);
  const entry: AddonMessageOutputHandlerData = {
    label: 'core.settings.general',
    icon: 'cog',
    priority: 1,
    page: 'CoreSettingsGeneralPage',
  };
  delegate.registerHandler({ name: 'Letters', processorName: 'letter', getDisplayData: () => entry });
  delegate.registerHandler({
    name: 'Pigeons',
    processorName: 'pigeon',
    isEnabled: () => Promise.resolve(false),
    getDisplayData: () => entry,
  });
  await delegate.handlersLoaded();

  // The disabled 'pigeon' gives nothing, although its handler would return the same entry.
  // 'Letters' is the name of a handler, not of its processor, and no handler was registered here
  // for 'popup'.
  expect(['letter', 'pigeon', 'Letters', 'popup'].map((name) => delegate.getDisplayData({ name }))).toEqual([
    entry,
    undefined,
    undefined,
    undefined,
  ]);
});
