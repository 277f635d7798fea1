import { expect, it, vi } from 'vitest';

import { WebDatabases } from '@platform/database/web-databases';
import { CoreSecrets } from '@platform/secrets';
import { PracticeSite } from '@site/server';

import { createServices } from '../testing/services';
import { CoreRestartProvider } from './restart';
import { CoreSitesProvider } from './sites';
import { CoreDomUtilsProvider } from './utils/dom';

it('begins anew between two accounts, and the user goes on with the second one', async () => {
  const site = await PracticeSite.start();
  vi.stubGlobal('document', { body: { style: {} } });
  const services = createServices();
  const sites = services.get(CoreSitesProvider);
  const restart = services.get(CoreRestartProvider);
  const reload = vi.spyOn(restart as unknown as { reload(): void }, 'reload').mockImplementation(() => undefined);
  const signIn = async (username: string) => {
    const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');

    return sites.newSite(siteUrl, token, undefined, undefined, { pageName: 'CoreCoursesSearchPage' });
  };
  await signIn('mina');
  await sites.logout();
  expect(reload, 'nothing has asked for it').not.toHaveBeenCalled();

  const mina = await signIn('mina');
  restart.requireRestart();
  services.get(CoreDomUtilsProvider).getOpenAlerts = () => [['Error', 'Your account is suspended.']];
  void signIn('omar');
  await vi.waitFor(() => expect(reload).toHaveBeenCalledOnce());
  expect(sites.getCurrentSiteId(), 'no other account opens in the same run').toBe('');

  const next = createServices([
    { provide: WebDatabases, useValue: services.get(WebDatabases) },
    { provide: CoreSecrets, useValue: services.get(CoreSecrets) },
  ]);
  const begun = next.get(CoreRestartProvider);
  const omar = (await sites.getSitesIds()).find((id) => id !== mina);
  expect(await begun.takeNextStep()).toEqual({ siteId: omar, pageName: 'CoreCoursesSearchPage' });
  expect(next.get(CoreDomUtilsProvider).showAlert).toHaveBeenCalledWith('Error', 'Your account is suspended.');
  expect(await begun.takeNextStep(), 'once').toBeUndefined();
  vi.unstubAllGlobals();
  await site.stop();
});
