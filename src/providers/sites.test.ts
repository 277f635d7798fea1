import type { Injector, Type } from '@angular/core';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { WebDatabases } from '@platform/database/web-databases';
import { CoreSecrets } from '@platform/secrets';
import { PracticeSite } from '@site/server';

import type { MemoryDatabases } from '../testing/memory-databases';
import { createServices } from '../testing/services';
import { CoreAppProvider } from './app';
import { CoreEventsProvider } from './events';
import { CoreEndedLoginsProvider } from './ended-logins';
import { CoreSitesProvider } from './sites';

describe('CoreSitesProvider', () => {
  let site: PracticeSite;
  let services: Injector;
  let sites: CoreSitesProvider;

  beforeEach(async () => {
    site = await PracticeSite.start();
    services = createServices();
    sites = services.get(CoreSitesProvider);
  });

  afterEach(() => site.stop());

  const signIn = async (username = 'mina'): Promise<string> => {
    const { siteUrl, token, privateToken } = await sites.getUserToken(site.url, username, 'practice');

    return sites.newSite(siteUrl, token, privateToken);
  };

  it('opens a session, keeps it for the next start and keeps the account after a logout', async () => {
    const login = vi.fn();
    services.get(CoreEventsProvider).on(CoreEventsProvider.LOGIN, login);
    const id = await signIn();

    expect(login).toHaveBeenCalledWith({ siteId: id });
    expect(sites.getCurrentSite()?.getInfo()?.fullname).toBe('Mina Sato');
    expect(await sites.getStoredCurrentSiteId()).toBe(id);

    await sites.logout();
    expect(sites.isLoggedIn()).toBe(false);
    expect(sites.getCurrentSiteId()).toBe('');
    expect(await sites.getSitesIds()).toEqual([id]);
    await expect(sites.getStoredCurrentSiteId()).rejects.toBeUndefined();
  });

  it('keeps one account for the same user, with the new tokens, and never stores them in the clear', async () => {
    const id = await signIn();
    const first = sites.getCurrentSite()!.getToken();
    expect(await signIn('MINA')).toBe(id);
    const { token } = sites.getCurrentSite()!;

    expect(token).not.toBe(first);
    const [row] = await services.get(CoreAppProvider).getDB().getAllRecords('sites');
    expect(JSON.stringify(row)).not.toContain(token);
    expect(JSON.stringify(row)).not.toContain(sites.getCurrentSite()!.getPrivateToken());
    const { filekey } = sites.getCurrentSite()!.getInfo()!;
    expect(JSON.stringify(row)).not.toContain(filekey);
    const restarted = createServices([
      { provide: CoreSecrets, useValue: services.get(CoreSecrets) },
      { provide: WebDatabases, useValue: services.get(WebDatabases) },
    ]);
    expect((await restarted.get(CoreSitesProvider).getSite(id)).getInfo()!.filekey).toBe(filekey);
  });

  it.each([
    ['a wrong password', 'invalidlogin', () => sites.getUserToken(site.url, 'mina', 'wrong')],
    ['an address that is none', undefined, () => sites.checkSite('not an address')],
    [
      'an answer that is a web page',
      'invalidresponse',
      () => {
        site.faults.set('*', { kind: 'text', text: '<html>Welcome to our network</html>' });

        return sites.checkSite(site.url);
      },
    ],
    [
      'a site without the protection that the address names',
      'networkerror',
      () => sites.checkSite(site.url.replace('http:', 'https:')),
    ],
    [
      'a site that breaks off',
      'networkerror',
      () => {
        site.faults.set('*', { kind: 'drop' });

        return sites.checkSite(site.url);
      },
    ],
  ])('rejects %s with a message', async (_, errorcode, attempt) => {
    const error = await attempt().catch((reason) => reason);

    expect(error.errorcode).toBe(errorcode);
    expect(error.message).toBeTruthy();
  });

  it.each([
    ['with blanks and a slash', (url: string) => ` ${url}/ `],
    ['without its protocol', (url: string) => url.replace('http://', '')],
    ['of a page that somebody copied', (url: string) => `${url}/course/view.php?id=3#section-2`],
  ])('finds a site by an address %s', async (_, write) => {
    expect((await sites.checkSite(write(site.url))).siteUrl).toBe(site.url);
  });

  it('never lets a site lead to an address that is less protected, or to another site', async () => {
    site.publicConfig.wwwroot = 'https://elsewhere.example.org';
    expect((await sites.checkSite(site.url)).siteUrl).toBe(site.url);
    site.publicConfig.wwwroot = site.url.replace('http:', 'https:');
    expect((await sites.checkSite(site.url)).siteUrl).toBe(site.publicConfig.wwwroot);
  });

  it('sends nothing without protection to a site where an account has it', async () => {
    const id = await signIn();
    const { siteUrl, token } = await sites.getUserToken(site.url, 'omar', 'practice');
    const url = site.url.replace('http:', 'https:');
    await services.get(CoreAppProvider).getDB().updateRecords('sites', { siteUrl: url }, { id });
    site.calls.length = 0;

    for (const address of [site.url, site.url.replace('http://', ''), `${site.url}/another/page?id=1`]) {
      await expect(sites.checkSite(address)).rejects.toThrow('core.login.siteneedshttps');
    }
    await expect(sites.checkSite(site.url, 'http://')).rejects.toThrow('core.login.siteneedshttps');
    await expect(sites.newSite(siteUrl, token)).rejects.toThrow('core.login.siteneedshttps');
    expect(site.calls).toEqual([]);
    expect(await sites.getSitesIds()).toEqual([id]);
  });

  it('updates the information in the object that screens hold', async () => {
    const id = await signIn();
    const info = sites.getCurrentSite()!.getInfo()!;
    const updated = vi.fn();
    services.get(CoreEventsProvider).on(CoreEventsProvider.SITE_UPDATED, updated, id);
    site.world.getUser('mina')!.lastname = 'Sato-Lind';

    await sites.updateSiteInfo(id);
    expect(info.fullname).toBe('Mina Sato-Lind');
    expect(updated).toHaveBeenCalledOnce();
  });

  it('lists every account under its own address, whatever a site says of itself', async () => {
    const id = await signIn();
    await signIn('omar');
    const info = { ...sites.getCurrentSite()!.getInfo(), siteurl: 'https://school.example.org', fullname: {}, lang: 5 };
    const answer = { kind: 'text', text: JSON.stringify({ data: info }) } as const;
    site.faults.set('core_site_get_info', answer);
    await sites.updateSiteInfo(id);
    const db = services.get(CoreAppProvider).getDB();
    await db.updateRecords('sites', { info: JSON.stringify({ siteurl: 5, username: {}, functions: 'all' }) }, { id });

    expect((await sites.getSortedSites()).map(({ siteUrl }) => siteUrl)).toEqual([site.url, site.url]);
    expect((await sites.getSite(id)).getInfo()).toMatchObject({ siteurl: site.url, lang: '5' });
    await sites.deleteSite(id);
    expect(await sites.getSitesIds()).toEqual([sites.getCurrentSiteId()]);
  });

  it('leaves nothing of a deleted account behind, on the device or on its site', async () => {
    const id = await signIn();
    const { token, privateToken } = sites.getCurrentSite()!;
    const databases = services.get(WebDatabases) as unknown as MemoryDatabases;
    const stored = () => Buffer.from(databases.read(CoreAppProvider.DBNAME)).toString('latin1');
    expect(stored()).toContain('Mina Sato');

    site.faults.set('core_auth_end_login', { kind: 'drop' });
    await sites.deleteSite(id);
    expect(stored()).not.toContain('Mina');
    await vi.waitFor(() => expect(site.calls.at(-1)).toBe('core_auth_end_login'));
    expect(site.tokens.has(token)).toBe(true);

    // The site hears of it when it can be reached, after a restart too.
    site.faults.clear();
    const kept = [CoreAppProvider, CoreSecrets as Type<unknown>].map((type) => ({
      provide: type,
      useValue: services.get(type),
    }));
    await createServices(kept).get(CoreEndedLoginsProvider).send();
    expect([site.tokens.has(token), site.privateTokens.has(privateToken!)]).toEqual([false, false]);
    expect(stored()).not.toContain(token);
  });

  it('ends the session of a site that asks for a newer application', async () => {
    await signIn();
    await sites.checkRequiredMinimumVersion({});
    await expect(sites.checkRequiredMinimumVersion({ tool_mobile_minimumversion: '99.0' })).rejects.toBeDefined();

    expect(sites.isLoggedIn()).toBe(false);
  });
});
