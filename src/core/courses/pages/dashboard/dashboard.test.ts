/*
 * Checks which tab the dashboard page opens with and how its download switch follows the site's
 * permissions. The setup fakes one site whose info and disabled features are plain variables, so a
 * test can change them and the page sees it at its next read. The helper creates the page and
 * waits for its start, after which the flags and the chosen tab are settled.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { Injector } from '@angular/core';

import { CoreCoursesProvider } from '@providers/courses';
import { CoreEventsProvider } from '@providers/events';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreSitesProvider } from '@providers/sites';

import { createServices, inServices } from '../../../../testing/services';
import { CoreCoursesDashboardProvider } from '../../providers/dashboard';
import { CoreCoursesDashboardPage } from './dashboard';

let services: Injector;
let dashboard: CoreCoursesDashboardProvider;
/**
 * Shared with the faked site, which reads both at each call. A test may therefore replace them
 * even after the page is open.
 */
let info: { userhomepage?: number };
let disabled: string[];

beforeEach(() => {
  info = {};
  disabled = [];
  services = createServices([{ provide: CoreNavController, useValue: {} }]);
  dashboard = services.get(CoreCoursesDashboardProvider);
  const sites = services.get(CoreSitesProvider);
  vi.spyOn(sites, 'getCurrentSiteId').mockReturnValue('site');
  vi.spyOn(sites, 'getCurrentSite').mockReturnValue({
    getInfo: () => info,
    getSiteName: () => 'Northfield',
    isFeatureDisabled: (name: string) => disabled.includes(name),
    canDownloadFiles: () => true,
    wsAvailable: () => false,
    now: Date.now,
  } as never);
});

const open = async (): Promise<CoreCoursesDashboardPage> => {
  const page = inServices(services, () => new CoreCoursesDashboardPage());
  await page.ngOnInit();

  return page;
};

describe('the tab that opens', () => {
  const component = async (): Promise<never> => class {} as never;
  // Answers after 5 ms, so a page that chose its tab without waiting would miss the site home.
  const later = async (): Promise<boolean> => new Promise((resolve) => setTimeout(() => resolve(true), 5));

  // The expected values are whether there is a site home, whether there is a dashboard, and the
  // index of the first tab. With both present the dashboard has index 1; when one stands alone the
  // index is 0.
  test.each([
    ['site home, for whom it is the home page', { siteHome: later, blocks: true, userhomepage: 0 }, [true, true, 0]],
    ['dashboard, for everybody else', { siteHome: later, blocks: true }, [true, true, 1]],
    [
      'dashboard, when the site home fails first',
      { siteHome: () => Promise.reject(new Error()), blocks: true },
      [false, true, 0],
    ],
    ['site home, when it is alone', { siteHome: later }, [true, false, 0]],
    ['list of courses, when there is neither', {}, [false, false, 0]],
    ['list of courses, when the site wants no dashboard', { blocks: 'disabled' }, [false, false, 0]],
  ])('is the %s', async (_, { siteHome, blocks, userhomepage }: any, expected) => {
    info.userhomepage = userhomepage;
    disabled = blocks === 'disabled' ? ['CoreCourses_dashboard'] : [];
    // Set before the page opens, as its start reads them. For 'disabled' the host is still there,
    // so that row proves that the site's setting wins over it.
    Object.assign(dashboard, {
      siteHome: siteHome && { isAvailable: siteHome, component },
      blockHost: blocks && { component },
    });
    const page = await open();

    expect([page.siteHomeEnabled, page.dashboardEnabled, page.firstSelectedTab]).toEqual(expected);
    expect(page.tabsReady).toBe(true);
    // The two names are those of the fallback blocks. Without a dashboard the loader never starts
    // and has no value.
    expect((page.content.value ?? []).map(({ name }) => name)).toEqual(expected[1] ? ['myoverview', 'timeline'] : []);
  });
});

test('the download options go off when the site forbids downloads', async () => {
  const page = await open();
  const changed = vi.fn();
  services.get(CoreEventsProvider).on(CoreCoursesProvider.EVENT_DASHBOARD_DOWNLOAD_ENABLED_CHANGED, changed);
  const siteUpdated = (): void => services.get(CoreEventsProvider).trigger(CoreEventsProvider.SITE_UPDATED, {}, 'site');

  page.toggleDownload();
  siteUpdated();
  disabled = ['CoreCourses_downloadCourse', 'CoreCourses_downloadCourses'];
  siteUpdated();
  page.toggleDownload();

  // The four calls in turn: the toggle switches on, the first update confirms it, the second
  // switches off because both kinds of download are disabled, and the last toggle is refused. The
  // event is sent even when nothing has changed.
  expect(changed.mock.calls.map(([{ enabled }]) => enabled)).toEqual([true, true, false, false]);
  expect(page.downloadEnabledIcon).toBe('square-outline');
});
