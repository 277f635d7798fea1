import type { Injector } from '@angular/core';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { CoreCanceledError } from '@classes/errors';
import { PracticeSite } from '@site/server';

import { createServices } from '../../testing/services';
import { CoreEventsProvider } from '../events';
import { CoreNavigatorProvider } from '../nav/navigator';
import { CoreSitesProvider } from '../sites';
import { CoreDomUtilsProvider } from '../utils/dom';
import { CoreContentLinksDelegate } from './delegate';
import { CoreContentLinksHelperProvider } from './helper';

describe('links to a site', () => {
  let site: PracticeSite;
  let services: Injector;
  let delegate: CoreContentLinksDelegate;
  let helper: CoreContentLinksHelperProvider;
  const push = vi.fn(async () => true);
  const tab = { pushByName: vi.fn(async () => true), getActive: () => undefined };
  const nav = { push, pushByName: push, getInnerStack: () => tab } as any;

  const uncover = vi.fn(async () => true);

  const signIn = async (on = site, username = 'mina'): Promise<string> => {
    const sites = services.get(CoreSitesProvider);
    const { siteUrl, token } = await sites.getUserToken(on.url, username, 'practice');

    return sites.newSite(siteUrl, token);
  };

  beforeEach(async () => {
    push.mockClear();
    site = await PracticeSite.start();
    services = createServices([
      {
        provide: CoreNavigatorProvider,
        useValue: { getRoot: () => nav, uncover, changes: { subscribe: () => undefined } },
      },
    ]);
    delegate = services.get(CoreContentLinksDelegate);
    helper = services.get(CoreContentLinksHelperProvider);
    delegate.registerHandler({
      name: 'page',
      pattern: /^\/mod\/page\/view\.php$/,
      getActions: ({ params, courseId }) => [
        helper.pageAction('CoreCourseUnsupportedModulePage', { courseId: courseId ?? Number(params['id']) }),
      ],
    });
    delegate.registerHandler({
      name: 'broken',
      priority: 10,
      pattern: /./,
      getActions: () => {
        throw new Error('This handler is broken');
      },
    });
    await signIn();
  });

  afterEach(() => site.stop());

  it('opens what a feature knows, on the given stack or in the open tab', async () => {
    const url = `${site.url}/mod/page/view.php?id=7#top`;
    expect(await helper.handleLink(url, undefined, nav)).toBe(true);
    expect(push).toHaveBeenCalledWith('CoreCourseUnsupportedModulePage', { courseId: 7 });

    await helper.handleLink(url);
    expect(tab.pushByName).toHaveBeenCalledWith('CoreCourseUnsupportedModulePage', { courseId: 7 });
  });

  it.each([
    ['a page that nobody knows', () => `${site.url}/mod/other/view.php?id=7`],
    ['a site without an account', () => 'https://elsewhere.example.org/mod/page/view.php?id=7'],
    ['a site whose name only begins the same', () => `${site.url}0/mod/page/view.php?id=7`],
    ['an address with this site as a user name', () => `${site.url}@evil.example.org/mod/page/view.php?id=7`],
    ['something that runs', () => 'javascript:alert(1)'],
    ['no address', () => ''],
  ])('does nothing for %s', async (_, url) => {
    expect(await helper.handleLink(url(), undefined, nav)).toBe(false);
    expect(push).not.toHaveBeenCalled();
  });

  it('takes nobody away who has gone on while the site was asked what a link leads to', async () => {
    const throwIfAbandoned = (): void => {
      throw new CoreCanceledError();
    };
    const dialogs = services.get(CoreDomUtilsProvider);
    vi.spyOn(dialogs, 'showModalLoading').mockReturnValue({ dismiss: vi.fn(), throwIfAbandoned });
    const browse = vi.spyOn(services.get(CoreSitesProvider).getCurrentSite()!, 'openInBrowserWithAutoLoginIfSameSite');
    for (const type of ['page', 'other']) {
      await helper.openTapped(`${site.url}/mod/${type}/view.php?id=7`, nav);
    }
    expect(push).not.toHaveBeenCalled();
    expect(browse).not.toHaveBeenCalled();
  });

  it.each([
    [false, 1],
    [true, 0],
  ])('says that a link has failed only to those who have waited (given up: %s)', async (isAbandoned, messages) => {
    const dialogs = services.get(CoreDomUtilsProvider);
    const loading = { dismiss: vi.fn(), throwIfAbandoned: vi.fn(), isAbandoned: false };
    vi.spyOn(dialogs, 'showModalLoading').mockReturnValue(loading);
    const action = async (): Promise<void> => {
      Object.assign(loading, { isAbandoned });
      throw new Error('No answer');
    };
    delegate.registerHandler({
      name: 'slow',
      pattern: /^\/slow$/,
      getActions: () => [{ message: '', icon: '', action }],
    });

    await helper.openTapped(`${site.url}/slow`, nav);
    expect(dialogs.showErrorModal).toHaveBeenCalledTimes(messages);
  });

  it('opens nothing behind a page over the stack that the user would rather keep', async () => {
    uncover.mockResolvedValueOnce(false);
    expect(await helper.handleLink(`${site.url}/mod/page/view.php?id=7`, undefined, nav)).toBe(true);
    expect(push).not.toHaveBeenCalled();
  });

  it('keeps a link from outside for the account that has to sign in again, and forgets it with that account', async () => {
    const sites = services.get(CoreSitesProvider);
    const events = services.get(CoreEventsProvider);
    const siteId = sites.getCurrentSiteId();
    const action = vi.fn(
      async () =>
        void (await sites
          .getCurrentSite()!
          .fetchInfo()
          .catch(() => undefined)),
    );
    const getActions = () => [{ message: '', icon: '', action }];
    delegate.registerHandler({ name: 'slow', pattern: /^\/slow$/, getActions });

    site.tokens.clear();
    await helper.openReceived(`${site.url}/slow`);
    await helper.openReceived(`${site.url}/slow`);
    expect(action).toHaveBeenCalledTimes(2);
    events.trigger(CoreEventsProvider.SESSION_RENEWED, {}, 'another');
    expect(action).toHaveBeenCalledTimes(2);
    await signIn();
    events.trigger(CoreEventsProvider.SESSION_RENEWED, {}, siteId);
    await vi.waitFor(() => expect(action).toHaveResolvedTimes(3));

    site.tokens.clear();
    await helper.openReceived(`${site.url}/slow`);
    await sites.logout();
    await signIn();
    events.trigger(CoreEventsProvider.SESSION_RENEWED, {}, siteId);
    // What was kept would open before it.
    await helper.openReceived(`${site.url}/slow`);
    expect(action).toHaveBeenCalledTimes(5);
  });

  it('asks before it leaves the account for one on another site', async () => {
    const other = await PracticeSite.start();
    try {
      await signIn(other, 'ada');
      const url = `${site.url}/mod/page/view.php?id=7`;
      expect(await helper.handleLink(url, undefined, nav)).toBe(true);
      expect(push).toHaveBeenCalledWith('CoreContentLinksChooseSitePage', { url });
      expect((await helper.getAccountsFor(url)).map(({ fullName }) => fullName)).toEqual(['Mina Sato']);
    } finally {
      await other.stop();
    }
  });
});
