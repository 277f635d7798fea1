/*
 * Checks how the course preview reacts to a payment window and to an enrolment that overtakes the
 * first load. The setup builds a page whose window is faked by two subjects, so that a test can
 * send addresses and the closing by hand. The payment tests count closings and reloads; the last
 * one lets the real loader run against a held-back answer.
 */
import type { Injector } from '@angular/core';
import { Subject } from 'rxjs';
import { beforeEach, expect, test, vi } from 'vitest';

import { CoreAppProvider } from '@providers/app';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';

import { createServices, inServices } from '../../../../testing/services';
import { CoreCoursesCoursePreviewPage } from './course-preview';

const RETURN = 'https://learn.example.org/enrol/paid';
const COURSE = 'https://learn.example.org/course?id=7';

let services: Injector;
let page: CoreCoursesCoursePreviewPage;
let events: Record<string, Subject<{ url: string }>>;
const close = vi.fn();

beforeEach(() => {
  // The mock outlives a single test, so its calls have to be forgotten before the next count.
  close.mockClear();
  services = createServices([
    { provide: CoreNavParams, useValue: new CoreNavParams({ course: { id: 7 } }) },
    { provide: CoreNavController, useValue: {} },
  ]);
  // The page reads this into a field when it is created, so it has to be faked before that.
  vi.spyOn(services.get(CoreAppProvider), 'isMobile').mockReturnValue(true);
  events = { loadstart: new Subject(), exit: new Subject() };
  const site = {
    getInfo: () => undefined,
    isFeatureDisabled: () => true,
    now: Date.now,
    openInAppWithAutoLogin: async () => ({ on: (name: string) => events[name], close }),
  };
  vi.spyOn(services.get(CoreSitesProvider), 'getCurrentSite').mockReturnValue(site as never);

  page = inServices(services, () => new CoreCoursesCoursePreviewPage());
  Object.assign(page.access, {
    enrolUrl: 'https://learn.example.org/enrol?id=7',
    paypalReturnUrl: RETURN,
    courseUrl: COURSE,
  });
  // A reload is ignored until the page has loaded, and the counts below would stay at 0.
  page.dataLoaded = true;
  vi.spyOn(page, 'refreshData').mockResolvedValue();
});

// The columns are the addresses in order, then the closings and the reloads expected. In the
// second row the address holds both the return and the course address, and counts as the return.
// In the third the repeated course address finds nobody listening, so both counts stay at 1.
test.each([
  ['the course, before anything was paid', [COURSE], 0, 0],
  ['the way back from the payment', [`${RETURN}?to=${COURSE}`], 0, 0],
  ['the course, after the payment', [RETURN, COURSE, COURSE], 1, 1],
])('a payment window that shows %s', async (_, addresses, closed, reloads) => {
  await page.paypalEnrol();
  addresses.forEach((url) => events['loadstart'].next({ url }));

  expect(close).toHaveBeenCalledTimes(closed);
  expect(page.refreshData).toHaveBeenCalledTimes(reloads);
});

test('a payment window that the user closes is asked about once', async () => {
  await page.paypalEnrol();
  events['exit'].next({ url: '' });
  events['loadstart'].next({ url: RETURN });
  events['exit'].next({ url: '' });

  expect(page.refreshData).toHaveBeenCalledTimes(1);
  // The stubbed refresh leaves dataLoaded false, which alone would hold back a second reload. That
  // the listeners are gone needs a check of its own.
  expect(Object.values(events).some((event) => event.observed)).toBe(false);
});

test("an answer from before the enrolment doesn't offer it again", async () => {
  const courses = services.get(CoreCoursesProvider);
  let answer!: (courses: []) => void;
  vi.spyOn(courses, 'getUserCourses').mockReturnValue(new Promise((resolve) => (answer = resolve)));
  vi.spyOn(courses, 'getCourse').mockResolvedValue({ id: 7 });
  vi.spyOn(courses, 'getCourseEnrolmentMethods').mockResolvedValue([{ id: 71, type: 'self', enabled: true } as never]);
  // This never settles, so the page goes on waiting for the enrolment while the old answer
  // arrives.
  vi.spyOn(courses, 'invalidateUserCourses').mockReturnValue(new Promise(() => undefined));
  vi.spyOn(courses, 'selfEnrol').mockResolvedValue();

  const loaded = page.ngOnInit();
  await page.selfEnrolInCourse('', 71);
  // The answer says that the user has no courses. Taken over, it would set isEnrolled to false and
  // offer method 71 once more.
  answer([]);
  await loaded;

  expect([page.access.isEnrolled, page.access.selfEnrolInstances, page.dataLoaded]).toEqual([true, [], false]);
});
