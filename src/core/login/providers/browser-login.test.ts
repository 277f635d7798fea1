import type { Injector } from '@angular/core';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { CoreCanceledError, isSilentError } from '@classes/errors';
import { CoreAppProvider } from '@providers/app';
import { CoreConfigProvider } from '@providers/config';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { PracticeSite } from '@site/server';

import { createServices } from '../../../testing/services';
import { CoreLoginBrowserProvider } from './browser-login';
import { CoreLoginLaunchProvider } from './launch';

describe('a login in a browser', () => {
  let site: PracticeSite;
  let services: Injector;
  const setRoot = vi.fn(async () => true);
  const canLeave = vi.fn(async () => true);

  beforeEach(async () => {
    setRoot.mockClear();
    vi.stubGlobal('document', { baseURI: 'http://127.0.0.1/' });
    site = await PracticeSite.start();
    services = createServices([
      {
        provide: CoreNavigatorProvider,
        useValue: { getRoot: () => ({ setRoot }), canLeave, changes: { subscribe: () => undefined } },
      },
    ]);
  });

  afterEach(async () => {
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
    await site.stop();
  });

  /** Signs the user in on the site's page, as a browser does, and gives what the site sends back. */
  async function signInAt(address: Promise<string>, username = 'mina'): Promise<URLSearchParams> {
    const body = new URLSearchParams({ username, password: 'practice' });
    const { headers } = await fetch(await address, { method: 'POST', body, redirect: 'manual' });

    return new URLSearchParams(new URL(headers.get('location')!).hash.slice(1));
  }

  it('opens the account once, however often the system hands it over', async () => {
    const answer = await signInAt(
      services.get(CoreLoginLaunchProvider).prepare(site.url, 'app', undefined, { pageName: 'CoreCoursesSearchPage' }),
    );
    const login = services.get(CoreLoginBrowserProvider);
    await Promise.all([login.complete(answer), login.complete(answer)]);

    expect(services.get(CoreSitesProvider).getCurrentSite()?.getInfo()?.username).toBe('mina');
    expect(setRoot).toHaveBeenCalledExactlyOnceWith(
      'CoreMainMenuPage',
      expect.objectContaining({ redirectPage: 'CoreCoursesSearchPage' }),
      expect.anything(),
    );
    expect(services.get(CoreDomUtilsProvider).showErrorModal).not.toHaveBeenCalled();
  });

  it('brings only who was meant to the page that the login leads to', async () => {
    const target = { siteId: 'somebody else', pageName: 'CoreCoursesSearchPage' as const, urlToOpen: `${site.url}/x` };
    const launch = services.get(CoreLoginLaunchProvider);
    await services
      .get(CoreLoginBrowserProvider)
      .complete(await signInAt(launch.prepare(site.url, 'app', undefined, target)));
    const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
    await services
      .get(CoreLoginBrowserProvider)
      .complete(await signInAt(launch.prepare(site.url, 'app', undefined, { ...target, siteId })));

    expect(setRoot.mock.calls.map((call: unknown[]) => call[1])).toEqual([
      { redirectPage: undefined, redirectParams: undefined, urlToOpen: undefined },
      { redirectPage: target.pageName, redirectParams: undefined, urlToOpen: target.urlToOpen },
    ]);
  });

  it('is stored before its address opens, and shows its secret in neither', async () => {
    const [passport, proof] = [crypto.randomUUID(), crypto.randomUUID()];
    vi.spyOn(crypto, 'randomUUID').mockReturnValueOnce(passport).mockReturnValueOnce(proof);
    const address = await services.get(CoreLoginLaunchProvider).prepare(site.url, 'app');
    const db = services.get(CoreAppProvider).getDB();

    expect(await db.getRecords('core_config', { name: 'login_launches' })).toHaveLength(1);
    expect(address).toContain(passport);
    expect(address + JSON.stringify(await db.getAllRecords('core_config'))).not.toContain(proof);
  });

  it('opens its address in the end, though the device has not stored it', async () => {
    const store = vi.spyOn(services.get(CoreConfigProvider), 'setSecret').mockReturnValue(new Promise(() => undefined));
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    const prepared = services.get(CoreLoginLaunchProvider).prepare(site.url, 'app');
    await vi.waitFor(() => expect(store).toHaveBeenCalled()).finally(() => vi.advanceTimersByTime(60000));
    vi.useRealTimers();

    expect(await prepared).toContain(site.url);
  });

  it('changes the account only when the user wants it and no open page holds work', async () => {
    const login = async (username: string) =>
      services
        .get(CoreLoginBrowserProvider)
        .complete(await signInAt(services.get(CoreLoginLaunchProvider).prepare(site.url, 'app'), username));
    const sites = services.get(CoreSitesProvider);
    const { showConfirm, showErrorModalDefault } = vi.mocked(services.get(CoreDomUtilsProvider));
    await login('mina');
    services.get(CoreAppProvider).setMainMenuOpen(1, true);
    setRoot.mockClear();

    showConfirm.mockRejectedValueOnce(new CoreCanceledError());
    await login('omar');
    canLeave.mockResolvedValueOnce(false);
    await login('omar');
    expect(sites.getCurrentSite()?.getInfo()?.username).toBe('mina');
    expect(await sites.getSitesIds()).toHaveLength(1);
    expect(setRoot).not.toHaveBeenCalled();

    await login('mina');
    expect(showConfirm).toHaveBeenCalledTimes(2);
    await login('omar');
    expect(sites.getCurrentSite()?.getInfo()?.username).toBe('omar');
    expect(setRoot).toHaveBeenCalledOnce();
    expect(showErrorModalDefault.mock.calls.every(([error]) => isSilentError(error))).toBe(true);
  });

  it('gives nothing to a site that has sent its user on to the login page of another one', async () => {
    const hostile = await PracticeSite.start();
    try {
      const launch = services.get(CoreLoginLaunchProvider);
      const answer = await signInAt(launch.prepare(hostile.url, 'app', `${site.url}/app/launch.php`));
      await services.get(CoreLoginBrowserProvider).complete(answer);

      expect(services.get(CoreSitesProvider).isLoggedIn()).toBe(false);
      expect(hostile.calls).toEqual([]);
    } finally {
      await hostile.stop();
    }
  });

  it('refuses a login that somebody else has started', async () => {
    const stranger = createServices();
    const answer = await signInAt(stranger.get(CoreLoginLaunchProvider).prepare(site.url, 'app'));
    await services.get(CoreLoginBrowserProvider).complete(answer);

    expect(services.get(CoreSitesProvider).isLoggedIn()).toBe(false);
    expect(services.get(CoreDomUtilsProvider).showErrorModal).toHaveBeenCalledWith('core.login.unknownlogin', true);
    expect(site.calls).not.toContain('core_auth_redeem_login');
  });
});
