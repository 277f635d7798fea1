import type { Injector } from '@angular/core';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { CoreCanceledError, CoreNetworkError, CoreWSError } from '@classes/errors';
import { CoreConfigConstants } from '@configconstants';
import { SplashScreen } from '@platform/plugins';
import { CoreAppProvider } from '@providers/app';
import { CoreInitDelegate } from '@providers/init';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreRestartProvider } from '@providers/restart';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { createServices, inServices } from '../../../testing/services';
import { CoreLoginHelperProvider } from '../providers/helper';
import { CoreLoginCredentialsPage } from './credentials/credentials';
import { CoreLoginForgottenPasswordPage } from './forgotten-password/forgotten-password';
import { CoreLoginInitPage } from './init/init';
import { CoreLoginReconnectPage } from './reconnect/reconnect';
import { CoreLoginSitePolicyPage } from './site-policy/site-policy';
import { CoreLoginSitePage } from './site/site';

const build = CoreConfigConstants as { siteurl: typeof CoreConfigConstants.siteurl; multisitesdisplay: string };
const event = { preventDefault: vi.fn(), stopPropagation: vi.fn() } as unknown as Event;
const setRoot = vi.fn(async () => true);
const nav = { setRoot, push: vi.fn(async () => true), canGoBack: () => false };

let services: Injector;
let sites: CoreSitesProvider;
let dialogs: Record<string, ReturnType<typeof vi.fn>>;

const open = (params: object = {}): void => {
  services = createServices([
    { provide: CoreNavController, useValue: nav },
    { provide: CoreNavParams, useValue: new CoreNavParams({ ...params }) },
    { provide: CoreNavigatorProvider, useValue: { getRoot: () => nav, setRoot } },
  ]);
  sites = services.get(CoreSitesProvider);
  dialogs = services.get(CoreDomUtilsProvider) as never;
  services.get(CoreAppProvider).closeKeyboard = () => undefined;
};
const fixedSites = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ name: `School ${index}`, url: `https://s${index}.example.org` }));

beforeEach(() => {
  vi.clearAllMocks();
  open();
});

afterEach(() => Object.assign(build, { siteurl: '', multisitesdisplay: '' }));

describe('the page for the address of a site', () => {
  it.each([
    ['', 2, 'buttons'],
    ['', 4, 'select'],
    ['', 9, 'list'],
    ['listnourl', 3, 'listnourl'],
    ['List', 3, 'buttons'],
  ])('offers the sites of a build set to "%s" with %i of them as %s', (multisitesdisplay, count, expected) => {
    Object.assign(build, { siteurl: fixedSites(count), multisitesdisplay });
    expect(inServices(services, () => new CoreLoginSitePage()).fixedDisplay).toBe(expected);
  });

  it('finds sites by any part of their name or address', () => {
    build.siteurl = fixedSites(9);
    const page = inServices(services, () => new CoreLoginSitePage());
    const search = (value: string): number => {
      page.filterChanged({ target: { value } } as never);

      return page.filteredSites.length;
    };
    expect([search('  SCHOOL 3 '), search('s4.EX'), search('nothing'), search('')]).toEqual([1, 1, 0, 9]);
  });
});

describe('the credentials page of a build with one site', () => {
  const config = { sitename: 'Northfield', registerauth: 'email' };
  const checked = { siteUrl: 'https://one.example.org', code: 1, service: 'app', config };

  const start = async (): Promise<CoreLoginCredentialsPage> => {
    build.siteurl = 'https://one.example.org';
    open({ siteUrl: build.siteurl });
    const page = inServices(services, () => new CoreLoginCredentialsPage());

    return page;
  };

  it('checks the site again with each login until it answers', async () => {
    const page = await start();
    const check = vi.spyOn(sites, 'checkSite').mockRejectedValueOnce(new CoreNetworkError('No answer'));
    await page.ngOnInit();
    expect(dialogs['showErrorModal']).toHaveBeenCalledOnce();
    expect(page.pageLoaded).toBe(true);

    check.mockResolvedValue(checked as never);
    await page.login(event);
    expect(check).toHaveBeenCalledTimes(2);
    expect(dialogs['showErrorModal']).toHaveBeenLastCalledWith('core.login.usernamerequired', true);
    expect(page.canSignup).toBe(true);
  });

  it('offers the browser with each login, but not while one is open or after the user has left', async () => {
    const page = await start();
    vi.spyOn(sites, 'checkSite').mockResolvedValue({ ...checked, code: 2 } as never);
    const offer = vi.spyOn(services.get(CoreLoginHelperProvider), 'confirmAndOpenBrowserForSSOLogin').mockReturnValue();
    const app = services.get(CoreAppProvider);

    await page.ngOnInit();
    await page.login(event);
    expect(offer).toHaveBeenCalledTimes(2);
    app.startSSOAuthentication();
    await page.login(event);
    app.finishSSOAuthentication();
    page.ionViewDidLeave();
    await page.login(event);
    expect(offer).toHaveBeenCalledTimes(2);
  });
});

it.each([
  [
    [
      { item: 'username', message: 'No name' },
      { item: 'email', message: 'No address' },
    ],
    'No address',
  ],
  [[{ message: 'No address' }], 'No address'],
  [undefined, undefined],
])('a new password that the site refuses with %j is not refused in silence', async (warnings, message) => {
  open({ siteUrl: 'https://one.example.org' });
  const page = inServices(services, () => new CoreLoginForgottenPasswordPage());
  page.myForm.setValue({ field: 'email', value: 'mina@example' });
  const answer = { status: 'dataerror', notice: '', warnings };
  vi.spyOn(services.get(CoreLoginHelperProvider), 'requestPasswordReset').mockResolvedValue(answer);
  await page.resetPassword(event);
  expect(dialogs['showErrorModalDefault']).toHaveBeenCalledExactlyOnceWith(message, 'core.errorinvalidform', true);
});

describe("whoever doesn't want to wait for the site", () => {
  const left = {
    isAbandoned: true,
    dismiss: vi.fn(),
    throwIfAbandoned: () => {
      throw new CoreCanceledError();
    },
  };

  it.each([
    ['to add an account', () => new CoreLoginCredentialsPage()],
    ['to sign in again', () => new CoreLoginReconnectPage()],
  ])('is not taken away by a late login %s', async (_, create) => {
    open({ siteUrl: 'https://one.example.org', username: 'mina' });
    dialogs['showModalLoading'].mockReturnValue(left);
    const go = vi.spyOn(services.get(CoreLoginHelperProvider), 'goToSiteInitialPage').mockResolvedValue();
    vi.spyOn(sites, 'getUserToken').mockResolvedValue({ siteUrl: 'https://one.example.org', token: 't' });
    vi.spyOn(sites, 'newSite').mockImplementation(async (_url, _token, _private, mayOpen) => {
      await mayOpen?.('id', {} as never);

      return 'id';
    });
    vi.spyOn(sites, 'updateSiteToken').mockResolvedValue();
    vi.spyOn(sites, 'updateSiteInfoByUrl').mockResolvedValue();
    const page = inServices<CoreLoginCredentialsPage | CoreLoginReconnectPage>(services, create);
    vi.spyOn(sites, 'checkSite').mockResolvedValue({ siteUrl: '', code: 1, service: '', config: {} } as never);
    page.credForm.patchValue({ username: 'mina', password: 'practice' } as never);

    await page.login(event);
    expect(sites.getUserToken).toHaveBeenCalledOnce();
    expect([go.mock.calls, setRoot.mock.calls, dialogs['showErrorModalDefault'].mock.calls]).toEqual([[], [], []]);
  });

  it('finds the accounts when the application has begun anew for one of them', async () => {
    services.get(SplashScreen).hide = () => undefined;
    vi.spyOn(services.get(CoreInitDelegate), 'ready').mockResolvedValue();
    vi.spyOn(services.get(CoreRestartProvider), 'takeNextStep').mockResolvedValue({ siteId: 'late' });
    vi.spyOn(sites, 'getSite').mockResolvedValue({} as never);
    const load = vi.spyOn(sites, 'loadSite').mockResolvedValue();
    dialogs['showModalLoading'].mockReturnValue(left);

    await inServices(services, () => new CoreLoginInitPage()).ngOnInit();
    // Another account may be open by then, and only one can be.
    expect(load).not.toHaveBeenCalled();
    expect(setRoot.mock.calls).toEqual([['CoreLoginSitesPage']]);
  });
});

describe('the start page', () => {
  const site = { getPublicConfig: vi.fn(async () => ({})), isLoggedOut: () => false };
  beforeEach(() => void vi.spyOn(services.get(CoreInitDelegate), 'firstScreen').mockResolvedValue());

  it.each([
    ['no session', undefined, 'CoreLoginSitesPage', 0],
    ['an account that has to sign in again', { ...site, isLoggedOut: () => true }, 'CoreLoginSitesPage', 0],
    [
      'a session on a site out of reach',
      { ...site, getPublicConfig: site.getPublicConfig.mockRejectedValueOnce(new Error()) },
      'CoreMainMenuPage',
      1,
    ],
    ['a session', site, 'CoreMainMenuPage', 1],
  ])('leads %s to the right page', async (_, current, expected, asked) => {
    let session = current;
    vi.spyOn(sites, 'getCurrentSite').mockImplementation(() => session as never);
    vi.spyOn(sites, 'logout').mockImplementation(async () => void (session = undefined));
    const page = inServices(services, () => new CoreLoginInitPage());
    await page.loadPage();

    expect(setRoot).toHaveBeenCalledOnce();
    expect((setRoot.mock.calls as unknown[][])[0][0]).toBe(expected);
    expect(site.getPublicConfig).toHaveBeenCalledTimes(asked);
  });

  it('ends no other session when the site refuses this version too late', async () => {
    vi.useFakeTimers();
    let refuse!: (config: object) => void;
    const slow = { ...site, getPublicConfig: () => new Promise((resolve) => (refuse = resolve)) };
    const current = vi.spyOn(sites, 'getCurrentSite').mockReturnValue(slow as never);
    const check = vi.spyOn(sites, 'checkRequiredMinimumVersion');
    const opening = inServices(services, () => new CoreLoginInitPage()).loadPage();
    await vi.runAllTimersAsync();
    await opening;

    current.mockReturnValue(site as never);
    refuse({ tool_mobile_minimumversion: '99.0' });
    await vi.runAllTimersAsync();
    expect(check).not.toHaveBeenCalled();
    vi.useRealTimers();
  });

  it('gives up a session that can never be opened', async () => {
    vi.spyOn(sites, 'getCurrentSite').mockReturnValue(site as never);
    setRoot.mockImplementation((async (page: string) =>
      page === 'CoreMainMenuPage' ? Promise.reject(new Error()) : true) as never);
    await inServices(services, () => new CoreLoginInitPage()).loadPage();
    expect((setRoot.mock.lastCall as unknown[])[0]).toBe('CoreLoginSitesPage');
    setRoot.mockImplementation(async () => true);
  });
});

it('the policy of a site is there without a connection, and whoever agrees gets in', async () => {
  open({ siteId: 'site' });
  const call = vi.fn(async () => ({ status: true }));
  const site = {
    call,
    getConfig: async () => Promise.reject(new CoreNetworkError('No answer')),
    getStoredConfig: () => ({ sitepolicy: 'https://one.example.org/policy' }),
    invalidateWsCache: async () => undefined,
  };
  vi.spyOn(sites, 'getSite').mockResolvedValue(site as never);
  const page = inServices(services, () => new CoreLoginSitePolicyPage());
  await page.ngOnInit();
  expect(page.sitePolicy).toBe('https://one.example.org/policy');

  await page.accept();
  expect(call).toHaveBeenCalledOnce();
  expect(setRoot).toHaveBeenCalledOnce();
});

it('a policy without an address is agreed to on the site, and takes no account away', async () => {
  open({ siteId: 'site' });
  const site = { getConfig: async () => ({}), invalidateWsCache: async () => undefined };
  vi.spyOn(sites, 'getSite').mockResolvedValue(site as never);
  const logout = vi.spyOn(sites, 'logout').mockResolvedValue();
  const edit = vi.spyOn(services.get(CoreLoginHelperProvider), 'openInAppForEdit').mockResolvedValue();
  const page = inServices(services, () => new CoreLoginSitePolicyPage());
  await page.ngOnInit();
  page.openSite();
  expect(edit).toHaveBeenCalledOnce();

  await page.goOn();
  expect(setRoot).toHaveBeenCalledOnce();
  expect(logout).not.toHaveBeenCalled();
});

describe('the reconnect page', () => {
  it('offers the ways to sign in also when the site names them late', async () => {
    open({ siteId: 'site', siteUrl: 'https://one.example.org' });
    const provider = { name: 'Northfield ID', url: 'https://id.example.org/', iconurl: '' };
    const config = { identityproviders: [provider], launchurl: 'https://one.example.org/launch' };
    const site = {
      getId: () => 'site',
      getInfo: () => ({ username: 'mina' }),
      getSiteName: () => 'One',
      getURL: () => 'https://one.example.org',
      getPublicConfig: async () => config,
    };
    vi.spyOn(sites, 'getSite').mockResolvedValue(site as never);
    vi.spyOn(sites, 'getCurrentSiteId').mockReturnValue('site');
    const login = vi.spyOn(services.get(CoreLoginHelperProvider), 'openBrowserForOAuthLogin').mockReturnValue(true);
    const page = inServices(services, () => new CoreLoginReconnectPage());
    await page.ngOnInit();

    expect(page.identityProviders).toEqual([provider]);
    page.oauthClicked(provider);
    expect(login).toHaveBeenCalledWith('https://one.example.org', provider, config.launchurl, expect.anything());
  });

  it.each([
    ['a wrong password', 'getUserToken', new CoreWSError('invalidlogin', 'Wrong'), false],
    [
      'an account that was taken away',
      'getUserToken',
      Object.assign(new CoreWSError('usersuspended', 'Gone'), { loggedout: true }),
      true,
    ],
    ['a site that fails after the new token', 'updateSiteInfoByUrl', new CoreWSError('servererror', 'Broken'), true],
  ] as const)('after %s tells why and stays or leaves', async (_, step, error, leaves) => {
    open({ siteId: 'site', infoSiteUrl: 'https://one.example.org' });
    vi.spyOn(sites, 'getUserToken').mockResolvedValue({ siteUrl: '', token: 'new' });
    vi.spyOn(sites, 'updateSiteToken').mockResolvedValue();
    vi.spyOn(sites, 'updateSiteInfoByUrl').mockResolvedValue();
    vi.spyOn(sites, step as 'getUserToken').mockRejectedValue(error);
    const logout = vi.spyOn(sites, 'logout').mockResolvedValue();
    const page = inServices(services, () => new CoreLoginReconnectPage());
    page.credForm.setValue({ password: 'secret' });
    await page.login(event);

    expect(dialogs['showErrorModalDefault']).toHaveBeenCalledOnce();
    expect(logout).toHaveBeenCalledTimes(leaves ? 1 : 0);
    expect(page.credForm.value.password).toBe('secret');
  });
});
