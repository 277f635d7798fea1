/*
 * Tests how the course overview groups, sorts and remembers, with four courses in place of a
 * server's answer. `open` makes a block and waits until it has loaded. Blocks opened within one
 * test share the services, and so the kept choices; each test starts with new ones.
 */
import type { Injector } from '@angular/core';
import { beforeEach, expect, test, vi } from 'vitest';

import type { CoreCourseRecord } from '@core/courses/server';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';

import { createServices, inServices } from '../../../../testing/services';
import { AddonBlockMyOverviewComponent } from './myoverview';

/**
 * Shortly after the start of 1970, so a course with this end date is over.
 */
const LONG_AGO = 1000;
let services: Injector;
let courses: CoreCourseRecord[];

beforeEach(() => {
  services = createServices();
  courses = [
    { id: 1, fullname: 'Botany', lastaccess: 5 },
    { id: 2, fullname: 'Algebra', lastaccess: 1 },
    { id: 3, fullname: 'Chemistry', enddate: LONG_AGO },
    { id: 4, fullname: 'Drawing', hidden: true },
  ];
  vi.spyOn(services.get(CoreSitesProvider), 'getCurrentSiteId').mockReturnValue('site');
  // Reads `courses` at each call, so a test can change a course and open another block to see the
  // effect.
  vi.spyOn(services.get(CoreCoursesProvider), 'getUserCourses').mockImplementation(async () => courses);
});

async function open(config?: object): Promise<AddonBlockMyOverviewComponent> {
  const block = inServices(services, () => new AddonBlockMyOverviewComponent());
  block.block = { name: 'myoverview', visible: true, config };
  await block.ngOnInit();
  await vi.waitFor(() => expect(block.loaded).toBe(true));

  return block;
}

const shown = (block: AddonBlockMyOverviewComponent): number[] => block.filteredCourses.map(({ id }) => id);

test('offers the groups that the site has set up, each with a download of its own', async () => {
  const block = await open({ hiddengroups: ['past'], groups: [{ name: 'Mine', courseids: [3, 1, 4] }] });

  expect(block.showFilters).toMatchObject({
    all: 'show',
    past: 'hidden',
    inprogress: 'show',
    future: 'disabled',
    custom: 'show',
  });
  // By name: Algebra, Botany, Chemistry. Drawing is hidden and so isn't part of `all`.
  expect(shown(block)).toEqual([2, 1, 3]);
  block.selectedFilter = 'custom-0';
  block.selectedChanged();
  // The group lists 3, 1, 4, but the courses keep the sorted order, and the hidden course 4 stays
  // out here too.
  expect(shown(block)).toEqual([1, 3]);
  expect(block.prefetchCoursesData['custom-0'].icon).toBe('cloud-download');
  expect(block.prefetchCoursesData['custom-0']).not.toBe(block.prefetchCoursesData['all']);

  // Without groups of the site's own there is nothing to offer under `custom`.
  expect((await open()).showFilters['custom']).toBe('hidden');
});

test('keeps group and order for the next visit, as far as they still hold something', async () => {
  const first = await open();
  first.selectedFilter = 'hidden';
  first.selectedChanged();
  first.switchSort('lastaccess');
  expect(shown(await open())).toEqual([4]);

  // Now no course is hidden, so the kept group `hidden` is empty and the block falls back to
  // `all`. The kept order still holds: last access 5, then 1, then the two never visited.
  courses[3].hidden = false;
  const block = await open();
  expect(block.selectedFilter).toBe('all');
  expect(shown(block)).toEqual([1, 2, 3, 4]);
});

test('follows what the user does to a course elsewhere', async () => {
  const block = await open();
  services
    .get(CoreEventsProvider)
    .trigger(CoreCoursesProvider.EVENT_MY_COURSES_UPDATED, { course: { id: 1, hidden: true } }, 'site');

  // Course 1 has become hidden and leaves `all`, without the block being opened again.
  expect(shown(block)).toEqual([2, 3]);
});
