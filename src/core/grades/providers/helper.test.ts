/*
 * Tests the grades helper against a running practice site, from the layout of tables to rights and
 * the number of server calls. One site serves all tests, while each test gets new services and
 * starts signed in as Mina. Changes to the site's world therefore outlast a test, but stored
 * answers and sign-ins belong to its services.
 */
import type { Injector } from '@angular/core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../testing/services';
import { CoreGradesProvider } from './grades';
import { CoreGradesHelperProvider, type CoreGradesTableRecord } from './helper';

let site: PracticeSite;
let services: Injector;
let helper: CoreGradesHelperProvider;

beforeAll(async () => {
  site = await PracticeSite.start({ content: ['core/grades'] });
});
afterAll(() => site.stop());

beforeEach(async () => {
  // Emptied before the sign-in, so the calls of the sign-in itself stay in the list. Tests that
  // count calls filter by name for this reason.
  site.calls.length = 0;
  services = createServices();
  useKeysAsTexts(services);
  helper = services.get(CoreGradesHelperProvider);
  await signIn('mina');
});

async function signIn(username: string): Promise<void> {
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');
  await sites.newSite(siteUrl, token);
}

/**
 * The start of the full name is enough. A name that matches no course throws here, before the test
 * proper begins.
 */
const courseId = (name: string): number => site.world.courses.find(({ fullname }) => fullname.startsWith(name))!.id;
const userId = (name: string): number => site.world.getUser(name)!.id;

/** Where the cells of a table come to stand, as a browser lays them out: the column of each value of each row. */
function layOut({ columns, rows }: CoreGradesTableRecord): Record<string, number>[] {
  // Holds, for each strip opened so far, the index of the first row below it. In Statistics the
  // first category spans rows 0 to 4, so its entry is 5 and it takes a cell from rows 1 to 4.
  const strips: number[] = [];

  return rows.map((row, index) => {
    let column = strips.filter((end) => end > index).length;
    if (row.itemtype === 'category') {
      strips.push(index + row.rowspan!);
      column++;
    }
    column += row.colspan;
    const places: Record<string, number> = { end: column };
    columns.forEach(({ name }) => {
      // A missing value takes no cell, so those behind it move left and end up below other
      // headings, which the test then notices.
      if (name !== 'gradeitem' && row[name] !== undefined && row[name] !== null) {
        places[name] = column++;
      }
    });

    return places;
  });
}

test.each(['Statistics', 'A year of chemistry'])('every grade of "%s" stands under its heading', async (name) => {
  const table = await helper.loadCourseGradesTable(courseId(name), userId('mina'));
  const width = table.columns[0].colspan;
  // Values start right behind the columns of the names. Statistics has a width of 2, so weight is
  // expected in column 2 and feedback, the sixth value, in column 7.
  const headings = Object.fromEntries(table.columns.slice(1).map((column, index) => [column.name, width + index]));

  layOut(table).forEach((places, index) => {
    const { itemtype } = table.rows[index];
    expect(places).toEqual(itemtype === 'category' ? { end: width } : { end: width, ...headings });
  });
});

test('a grade is found by its id, not the category with the same one, and 0 is a grade', async () => {
  const statistics = courseId('Statistics');
  const { rows } = await helper.loadCourseGradesTable(statistics, userId('mina'));
  const report = rows.find(({ gradeitem }) => gradeitem === 'Lab report')!;
  // The category "Weekly tasks" was given the id of the lab report, so looking for the id alone
  // would find the category first.
  expect(rows.filter(({ id }) => id === report.id)).toHaveLength(2);

  // The id goes in as a string here and as a number further down, and both have to find the row.
  const grade = await helper.loadGradeItem(statistics, String(report.id), userId('mina'));
  expect(grade).toMatchObject({ itemname: 'Lab report', grade: '0.0', image: 'assets/img/mod/assign.svg' });
  await expect(helper.loadGradeItem(statistics, 1, userId('mina'))).resolves.toBeUndefined();
  // Three loads so far made a single call, since the later two were answered from what the first
  // had stored.
  expect(site.calls.filter((call) => call === 'core_grades_get_table')).toHaveLength(1);

  await services.get(CoreGradesProvider).invalidateCourseGradesTable(statistics, userId('mina'));
  await helper.loadGradeItem(statistics, report.id, userId('mina'));
  expect(site.calls.filter((call) => call === 'core_grades_get_table')).toHaveLength(2);
});

test.each([
  [
    ['weight', 'grade', 'percentage', 'feedback'],
    ['grade', 'percentage'],
  ],
  [['weight', 'lettergrade', 'rank'], ['lettergrade']],
  [['range', 'feedback'], ['range']],
  [[], []],
] as const)('of the columns %j a phone shows %j beside the names', async (columns, shown) => {
  // Replaces the method on this test's own provider only; the next test gets new services and
  // needs no restoring.
  vi.spyOn(services.get(CoreGradesProvider), 'fetchCourseGradesTable').mockResolvedValue({
    columns: [...columns],
    rows: [],
  });
  const table = await helper.loadCourseGradesTable(1, 1);

  expect(table.columns.filter(({ hiddenPhone }) => !hiddenPhone).map(({ name }) => name)).toEqual([
    'gradeitem',
    ...shown,
  ]);
});

test('students see their own grades only, assistants those of their groups', async () => {
  const statistics = courseId('Statistics');
  const refused = { errorcode: 'nopermissions' };
  await expect(helper.loadCourseGradesTable(statistics, userId('omar'))).rejects.toMatchObject(refused);

  // Jonas shares the group Morning with Mina, while Omar is in Evening.
  await signIn('jonas');
  await expect(helper.loadCourseGradesTable(statistics, userId('mina'))).resolves.toBeDefined();
  await expect(helper.loadCourseGradesTable(statistics, userId('omar'))).rejects.toMatchObject(refused);
  await signIn('ada');
  await expect(helper.loadCourseGradesTable(statistics, userId('omar'))).resolves.toBeDefined();
});

test('the grades of hundreds of courses take one call', async () => {
  const courses = site.world.courses.filter(({ id }) => id >= 5000 && id < 5500);
  courses.forEach((course) => {
    // The server lists visible courses only, and the student role in the next line gives Lea the
    // right to see grades there.
    course.visible = true;
    site.world.enrol(course, 'lea', 'student');
  });
  await signIn('lea');
  // Empties the list again, so that the sign-in as Lea does not count among the calls compared
  // below.
  site.calls.length = 0;

  expect((await helper.loadCoursesGradeEntries()).length).toBeGreaterThanOrEqual(500);
  expect(site.calls.filter((call) => call !== 'tool_mobile_get_config')).toEqual(['core_grades_get_course_grades']);
});
