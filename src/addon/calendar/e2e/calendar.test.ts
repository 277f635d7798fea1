/*
 * Plays through the calendar in a browser, against a practice site whose data, calls and faults a
 * test can read or change. Days and months are found by English names made from the date of the
 * run, so nothing depends on a fixed date. The days are drawn before their events, so counts wait
 * until the grid is no longer busy.
 */
import type { Page } from '@playwright/test';

import { expectAccessible } from '../../../testing/accessibility';
import { expect, test } from '../../../testing/e2e';
import { calendarOf } from '../practice';

/**
 * Gives a name like `Tuesday, March 5, 2024`. A cell's label goes on after it, which is fine since
 * Playwright matches part of a name unless told to be exact.
 */
const dayOf = (date: Date): string => new Intl.DateTimeFormat('en', { dateStyle: 'full' }).format(date);

/**
 * `setDate` carries over the end of a month: 2 days after 30 April is 2 May.
 */
function inDays(days: number): Date {
  const date = new Date();
  date.setDate(date.getDate() + days);

  return date;
}

/** How many events today has: some deadlines depend on the time of day. */
async function countToday(app: Page): Promise<number> {
  // The days stand there before their events.
  await expect(app.getByRole('grid')).toHaveAttribute('aria-busy', 'false');
  const label = await app.getByRole('gridcell', { name: dayOf(new Date()) }).getAttribute('aria-label');

  // The label ends in the number of events: `events: 3` gives 3.
  return Number(/\d+$/.exec(label!)![0]);
}

test('days are reached with the arrow keys, also in the next month, and say what they hold', async ({
  app,
  signIn,
  site,
}) => {
  await signIn();
  await app.getByRole('tab', { name: 'Calendar' }).press('Enter');
  const today = app.getByRole('gridcell', { name: dayOf(new Date()) });
  await expect(today).toHaveAttribute('aria-current', 'date');
  await expectAccessible(app, 'A month');

  // Somebody puts the user into another group.
  await expect(app.getByRole('grid')).toHaveAttribute('aria-busy', 'false');
  // The month has been read by now, so what it holds lacks the events of this group. The day page
  // has to get them with a later read.
  const { groups } = site.world.courses.find(({ fullname }) => fullname === 'Orchestra')!;
  groups.find(({ name }) => name === 'Winds')!.members.add(site.world.getUser('mina')!.id);
  await today.focus();
  await app.keyboard.press('ArrowRight');
  await expect(app.getByRole('gridcell', { name: dayOf(inDays(1)) })).toBeFocused();
  // Tomorrow is day 1, so the steps reach days 8, 15, 22, 29 and 36. Day 36 lies in a later month
  // however long this one is.
  for (let week = 0; week < 5; week++) {
    await app.keyboard.press('ArrowDown');
    await expect(app.getByRole('gridcell', { name: dayOf(inDays(8 + 7 * week)) })).toBeFocused();
  }
  // The way back crosses the same border, from day 29 down to day 1, which is tomorrow again.
  for (let week = 0; week < 5; week++) {
    await app.keyboard.press('ArrowUp');
    await expect(app.getByRole('gridcell', { name: dayOf(inDays(1 + 7 * (4 - week))) })).toBeFocused();
  }
  await app.keyboard.press('Enter');

  const page = app.locator('page-addon-calendar-day');
  // For a few seconds what the month has read does for its days, too.
  await expect(async () => {
    // Going to another day and back gives the page a new chance to read. `toPass` repeats this
    // until the event of the new group is there.
    await page.getByRole('button', { name: 'Next day' }).click();
    await page.getByRole('button', { name: 'Previous day' }).click();
    // The short timeout ends a vain round quickly, so that the next one can begin.
    await expect(page.getByRole('button', { name: 'Breathing exercises' })).toBeVisible({ timeout: 1000 });
  }).toPass();
  const event = page.getByRole('button', { name: 'Tune the violins' });
  await expect(event).toBeVisible();
  await expectAccessible(app, 'A day');
  await event.press('Enter');
  await expect(app.getByText('Tomorrow, 17:00', { exact: true })).toBeVisible();
  await expectAccessible(app, 'An event');
});

test('an event that was written and changed offline stands in the calendar at once, and on the site once', async ({
  app,
  signIn,
  context,
  site,
}) => {
  await signIn();
  await app.getByRole('tab', { name: 'Calendar' }).click();
  // The days are there before their events.
  await expect.poll(() => countToday(app)).toBeGreaterThan(0);
  // Taken while online, as the base for the count with the new event below.
  const count = await countToday(app);
  await context.setOffline(true);
  await app.getByRole('button', { name: 'New event' }).click();
  await app.getByLabel('Name', { exact: true }).fill('Buy strings');
  await expectAccessible(app, 'The form of an event');
  await app.getByRole('button', { name: 'Save' }).click();

  // The event counts in its day before the site knows of it: 4 events become 5.
  await app.getByRole('gridcell', { name: `${dayOf(new Date())}, events: ${count + 1}` }).press('Enter');
  const day = app.locator('page-addon-calendar-day');
  // An event that has not been sent opens in the form, with what was written, and not on the page
  // of an event.
  await day.getByRole('button', { name: /Buy strings.*Not sent yet/ }).click();
  await expect(app.getByLabel('Name', { exact: true })).toHaveValue('Buy strings');
  // The ampersand and the angle brackets have to come through the form, the list and the heading
  // as plain text, not as markup.
  await app.getByLabel('Name', { exact: true }).fill('Buy two strings & <picks>');
  await app.getByRole('button', { name: 'Save' }).click();
  await expect(day.getByText('Some of your work here has not been sent yet.')).toBeVisible();

  await context.setOffline(false);
  const event = day.locator('ion-item', { hasText: 'Buy two strings & <picks>' });
  await expect(event).toBeVisible();
  // The mark goes when the event has been sent, so only then is the site asked.
  await expect(event.getByText('Not sent yet')).toHaveCount(0);
  const now = new Date();
  const { events } = await site.callAs('mina', 'core_calendar_get_month', {
    year: now.getFullYear(),
    month: now.getMonth() + 1,
  });
  // Exactly one, under its last name: neither the first version nor a second sending may have left
  // an event.
  expect(events.map(({ name }) => name).filter((name) => name.startsWith('Buy'))).toEqual([
    'Buy two strings & <picks>',
  ]);
  await event.click();
  await expect(app.getByRole('heading', { name: 'Buy two strings & <picks>' })).toBeVisible();
});

test('the filter asks the site for nothing, and twelve quick steps end in the same month of the next year', async ({
  app,
  signIn,
  site,
}) => {
  await signIn();
  await app.getByRole('tab', { name: 'Calendar' }).click();
  // The days are there before their events.
  await expect.poll(() => countToday(app)).toBeGreaterThan(0);
  const count = await countToday(app);
  // Counts calls of the calendar only, since other parts of the app may call the site meanwhile.
  const calls = () => site.calls.filter((name) => name.startsWith('core_calendar')).length;
  const before = calls();
  await app.getByRole('button', { name: 'Filter' }).click();
  await app.getByRole('switch', { name: 'Your own' }).click();
  await app.keyboard.press('Escape');
  // Today holds one event of the user's own, so the count falls by exactly one.
  await expect.poll(() => countToday(app)).toBe(count - 1);
  expect(calls()).toBe(before);

  const heading = app.locator('addon-calendar-period').getByRole('heading');
  await expect(heading).toHaveText(nameOfMonth(0));
  // Holds back the answers for months during the twelve steps, so the loads overlap. The last
  // month has to win, whatever is answered after `letGo`.
  const letGo = site.hold('core_calendar_get_month');
  for (let step = 0; step < 12; step++) {
    await app.getByRole('button', { name: 'Next', exact: true }).click();
  }
  letGo();
  await expect(heading).toHaveText(nameOfMonth(12));
  // Takes the month out of a name like `March 2025`: the cells must have moved on too, not just
  // the heading.
  await expect(app.getByRole('gridcell', { name: nameOfMonth(12).split(' ')[0] }).first()).toBeVisible();
});

/**
 * Counts from the 1st, because a month after 31 January would otherwise run over into March.
 * `Date` carries the year: 12 steps from March 2024 give March 2025.
 */
function nameOfMonth(steps: number): string {
  const now = new Date();

  return new Intl.DateTimeFormat('en', { month: 'long', year: 'numeric' }).format(
    new Date(now.getFullYear(), now.getMonth() + steps, 1),
  );
}

test('a series that is deleted leaves nothing behind, neither in the list nor beside it', async ({
  app,
  openCourse,
  site,
}) => {
  await openCourse('Orchestra', 'ada');
  await app.getByText('All our dates').click();
  await app.locator('addon-mod-url-index').getByRole('button').last().click();
  const list = app.locator('page-addon-calendar-list');
  await list.getByRole('button', { name: 'Theory' }).first().click();
  const event = app.locator('page-addon-calendar-event');
  await expect(event.getByText('Course event')).toBeVisible();
  await event.getByRole('button', { name: 'More options' }).click();
  await app.getByRole('menuitem', { name: 'Delete' }).click();
  // Nobody can tap before the choices have come to rest.
  await expect(app.getByRole('button', { name: 'Only this event' })).toBeFocused();
  await app.getByRole('button', { name: 'All 30 events' }).click();
  // The page of the deleted event has to close by itself.
  await expect(event).toHaveCount(0);
  // Shows that the list is there with its other events, as an empty one would pass the next check
  // too.
  await expect(list.getByRole('button', { name: 'Rehearsal' })).toBeVisible();
  await expect(list.getByRole('button', { name: 'Theory' })).toHaveCount(0);
  // Asks the site as another user, so that the deletion is proved there and not only in the app's
  // own list.
  const { events } = await site.callAs('mina', 'core_calendar_get_month', {
    year: new Date().getFullYear(),
    month: new Date().getMonth() + 1,
  });
  expect(events.map(({ name }) => name)).not.toContain('Theory');
});

test('who opens the calendar for the first time without a connection sees the days, and writes for a group', async ({
  app,
  openCourse,
  context,
  site,
}) => {
  await openCourse('Orchestra', 'ada');
  await app
    .locator('page-core-course-section > ion-header')
    .getByRole('button', { name: 'More options' })
    .first()
    .click();
  await app.getByRole('menuitem', { name: 'Download course' }).click();
  await expect(app.getByRole('menuitem')).toHaveCount(0);
  // The form for an event needs this answer, as the test with the dropped call shows. The
  // connection may go only after the download has asked for it.
  await expect.poll(() => site.calls).toContain('core_calendar_get_access');
  await context.setOffline(true);

  await app.getByRole('tab', { name: 'Calendar' }).press('Enter');
  const today = app.getByRole('gridcell', { name: dayOf(new Date()) });
  // No month has been read in this test, so the days must come without the site.
  await expect(today).toBeVisible();
  await app.getByRole('button', { name: 'New event' }).click();
  await app.getByLabel('Name', { exact: true }).fill('Sectional');
  await app.getByLabel('Kind of event').selectOption('Group event');
  await app.getByLabel('Course', { exact: true }).selectOption('Orchestra');
  await app.getByLabel('Group', { exact: true }).selectOption('Strings');
  await app.getByRole('button', { name: 'Save' }).click();
  // Only the new event is known here, so the count is 1.
  await expect(today).toHaveAttribute('aria-label', /events: 1$/);

  await context.setOffline(false);
  const seen = async (): Promise<string[]> => {
    const now = new Date();
    const month = { year: now.getFullYear(), month: now.getMonth() + 1 };

    return (await site.callAs('mina', 'core_calendar_get_month', month)).events.map(({ name }) => name);
  };
  // Sending takes a moment, so this waits for the event; the next line then rules out a second
  // copy.
  await expect.poll(seen).toContain('Sectional');
  expect((await seen()).filter((name) => name === 'Sectional')).toHaveLength(1);
  // With the connection back, the site's own events join the new one, and the count is no longer
  // 1.
  await expect(today).not.toHaveAttribute('aria-label', /events: 1$/);
});

test('teachers change the event of a group that they are not in, and it stays with that group', async ({
  app,
  signIn,
  site,
}) => {
  await signIn('ada');
  // The id is kept because the name changes below.
  const { id, timestart } = calendarOf(site.world).find(({ name }) => name === 'Breathing exercises')!;
  await app.getByRole('tab', { name: 'Calendar' }).click();
  // The event is tomorrow's. On the last day of a month that is in the next one, which has to be
  // opened first.
  if (new Date(timestart * 1000).getMonth() !== new Date().getMonth()) {
    await app.getByRole('button', { name: 'Next', exact: true }).click();
  }
  await app.getByRole('gridcell', { name: dayOf(inDays(1)) }).press('Enter');
  await app.locator('page-addon-calendar-day').getByRole('button', { name: 'Breathing exercises' }).click();
  await app.locator('page-addon-calendar-event').getByRole('button', { name: 'More options' }).click();
  await app.getByRole('menuitem', { name: 'Edit' }).click();
  const group = app.getByLabel('Group', { exact: true });
  // The user isn't in this group, yet the form must offer and choose it, or saving would move the
  // event elsewhere.
  await expect(group.locator('option:checked')).toHaveText('Winds');
  await app.getByLabel('Name', { exact: true }).fill('Long tones');
  await app.getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => calendarOf(site.world).find((event) => event.id === id)?.name).toBe('Long tones');
  // The form has closed after saving.
  await expect(group).toHaveCount(0);
});

test('one call that fails keeps nobody from writing an event', async ({ app, signIn, site }) => {
  // The connection drops on this one call, while the rest of the calendar works.
  site.faults.set('core_calendar_get_access', { kind: 'drop' });
  await signIn();
  await app.getByRole('tab', { name: 'Calendar' }).click();
  await app.getByRole('button', { name: 'New event' }).click();
  const again = app.getByRole('button', { name: 'Try again' });
  await expect(again).toBeVisible();
  // Lets the second try through, which must bring up the form without leaving the page.
  site.faults.clear();
  await again.click();
  await expect(app.getByLabel('Name', { exact: true })).toBeVisible();
});
