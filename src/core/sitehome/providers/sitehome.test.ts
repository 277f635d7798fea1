/*
 * Tests the site home provider and its page against a practice site. One server runs for all
 * tests, while each test gets new services and logs in again, so `home` and `services` belong to
 * the current test only. The page is tested without a server's help, by constructing it with
 * replaced providers.
 */
import type { Injector } from '@angular/core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { CoreCourseHelperProvider } from '@core/course/providers/helper';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, inServices } from '../../../testing/services';
import { CoreSiteHomeIndexPage } from '../pages/index/index';
import { CoreSiteHomeProvider } from './sitehome';

let site: PracticeSite;
let services: Injector;
let home: CoreSiteHomeProvider;

beforeAll(async () => {
  site = await PracticeSite.start();
});
afterAll(() => site.stop());

beforeEach(async () => {
  // Has to come before the login: a test that drops all connections would otherwise make the next
  // one fail here.
  site.faults.clear();
  services = createServices();
  home = services.get(CoreSiteHomeProvider);
  const sites = services.get(CoreSitesProvider);
  const { token } = await sites.getUserToken(site.url, 'mina', 'practice');
  await sites.newSite(site.url, token);
});

/**
 * Replaces the whole configuration of the current site, so a second call doesn't add to the first.
 * Two names end up as one text, "CoreCourses_search,CoreCourses_myCourses".
 */
const disable = (...features: string[]): void => {
  services.get(CoreSitesProvider).getCurrentSite()!.config = {
    tool_mobile_disabledfeatures: features.join(','),
  } as never;
};

test('lists what the user can open, in the order of the site', async () => {
  expect(await home.getItems()).toEqual([
    'news',
    'enrolled-course-list',
    'all-course-list',
    'categories',
    'course-search',
  ]);
  expect(await home.getNewsForum()).toMatchObject({ modname: 'forum', name: 'Site news' });

  // Takes away two of the five lines. "all-course-list" and "categories" stay, as they depend on
  // no feature.
  disable('CoreCourses_search', 'CoreCourses_myCourses');
  expect(await home.getItems()).toEqual(['news', 'all-course-list', 'categories']);
});

test('is there while the site wants it and something is known of it, also without a connection', async () => {
  expect(await home.isAvailable()).toBe(true);
  // `isAvailable` turns failed reads into empty results, so true after this can only come from
  // something kept from the first call, even though it has been invalidated.
  site.faults.set('*', { kind: 'drop' });
  await home.invalidate();
  expect(await home.isAvailable()).toBe(true);

  disable('CoreMainMenuDelegate_CoreSiteHome');
  expect(await home.isAvailable()).toBe(false);
});

test('the page opens the activity that it was asked for', () => {
  const openModule = vi.fn();
  const nav = {};
  // The page injects its services in its constructor, so it is created within an injector. Its
  // template isn't rendered.
  const open = (params: object): unknown =>
    inServices(
      createServices([
        { provide: CoreCourseHelperProvider, useValue: { openModule } },
        { provide: CoreNavController, useValue: nav },
        { provide: CoreNavParams, useValue: new CoreNavParams(params as never) },
      ]),
      () => new CoreSiteHomeIndexPage(),
    );

  open({ modParams: { page: 2 } });
  expect(openModule).not.toHaveBeenCalled();
  open({ module: { id: 7 }, modParams: { page: 2 } });
  // Counts the calls of both pages, which also proves that the first one has opened nothing.
  expect(openModule).toHaveBeenCalledExactlyOnceWith(nav, { id: 7 }, expect.any(Number), undefined, { page: 2 });
});
