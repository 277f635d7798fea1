/*
 * Drives the app in a browser as its users do and checks how people show up in it: in the
 * participants tab, in profiles and in avatars. The first test goes from the list through a search
 * to a profile and its details, then cuts the network. The second scrolls through a long course
 * and gathers the names on the way, and the third uploads a picture and looks for it on two pages.
 * The steps within a test build on one another, so they can't be reordered.
 */
import { expectAccessible } from '../../../testing/accessibility';
import { expect, test } from '../../../testing/e2e';

/**
 * Built in memory, so the upload needs no file on disk.
 */
const PICTURE = Buffer.from(
  '<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64"><rect width="64" height="64" fill="teal"/></svg>',
);

test('participants are found by keyboard, and what was seen of them is there offline', async ({
  app,
  openCourse,
  context,
}) => {
  await openCourse('Choir');
  await app.getByRole('tab', { name: 'Participants' }).click();
  const people = app.locator('core-user-participants');
  await expect(people.getByRole('heading', { name: 'Kofi Mensah' })).toBeVisible();
  await expect(people.getByText('Tomáš')).toHaveCount(0);
  await expectAccessible(app, 'Participants');

  // Without `exact`, Playwright matches part of a name too, so another button with "search" in its
  // name would make this ambiguous.
  await app.getByRole('button', { name: 'Search', exact: true }).press('Enter');
  await expect(app.getByPlaceholder('Search')).toBeFocused();
  await app.keyboard.type('aas');
  await app.keyboard.press('Enter');
  // The typed "aas" is lower case and the mark reads "Aas", so this also covers that the search
  // ignores case.
  await expect(people.locator('mark')).toHaveText('Aas');
  await expect(people.locator('ion-item')).toHaveCount(1);
  await people.getByRole('button', { name: /Ingrid/ }).press('Enter');

  const profile = app.locator('page-core-user-profile');
  await expect(profile.getByText('Roles: Student')).toBeVisible();
  await expectAccessible(app, 'Profile');
  await profile.getByRole('button', { name: 'Details' }).press('Enter');
  await expect(app.getByRole('link', { name: 'ingrid@example.org' })).toHaveAttribute(
    'href',
    'mailto:ingrid@example.org',
  );
  await expectAccessible(app, 'Details');

  await context.setOffline(true);
  await app.goBack();
  await expect(profile.getByText('Bergen, Norway')).toBeVisible();
  // The details page is pushed anew while the network is off, so its text has to come from what
  // the earlier visit left in the app.
  await profile.getByRole('button', { name: 'Details' }).click();
  await expect(app.getByText('Choir, boats')).toBeVisible();
});

test('a thousand participants never stand on the page together', async ({ app, site, openCourse }) => {
  await openCourse('Cell biology');
  await app.getByRole('tab', { name: 'Participants' }).click();
  const rows = app.locator('core-user-participants ion-item');
  await expect(rows.first()).toBeVisible();

  // Somebody joins at the front while the user is on the way to the end.
  const course = site.world.getCourse(2)!;
  site.world.getUser('jonas')!.lastname = 'Aalto';
  site.world.enrol(course, 'jonas', 'student');
  const scroller = app.locator('core-user-participants ion-content');
  const seen = new Set<string>();
  // `toPass` runs the block again until nothing in it throws. The last expectation fails until 300
  // names were seen, which makes it the condition of the loop; a pass scrolls by one screen.
  await expect(async () => {
    for (const name of await rows.locator('h2').allTextContents()) {
      seen.add(name.trim());
    }
    expect(await rows.count()).toBeLessThanOrEqual(100);
    await scroller.evaluate(async (content: HTMLIonContentElement) => {
      const element = await content.getScrollElement();
      element.scrollTop += element.clientHeight;
    });
    expect(seen.size).toBeGreaterThanOrEqual(300);
  }).toPass({ intervals: [50] });
  // "Student " has 8 characters, so "Student 0012" gives 12. The set keeps the order of first
  // sight, so a row that was skipped when the list shifted would leave a gap, as in 1, 2, 4
  // against 1, 2, 3.
  const numbers = [...seen].filter((name) => name.startsWith('Student')).map((name) => Number(name.slice(8)));
  expect(numbers).toEqual(Array.from(numbers, (_, index) => index + 1));
});

test('a new picture shows wherever its owner does', async ({ app, signIn }) => {
  await signIn();
  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByRole('button', { name: /Mina Sato/ }).click();
  // The wait has to begin before the click, or the event could pass unnoticed. It is awaited
  // afterwards.
  const chooser = app.waitForEvent('filechooser');
  await app.getByRole('button', { name: 'New picture' }).click();
  await (await chooser).setFiles({ name: 'me.svg', mimeType: 'image/svg+xml', buffer: PICTURE });

  const shown = (page: string) => app.locator(`${page} .core-user-avatar img`);
  // The word boundary accepts "/me.svg" or "/me_1.svg", but not "/name.svg".
  await expect(shown('page-core-user-profile')).toHaveAttribute('src', /\bme[._]/);
  await app.goBack();
  await expect(shown('page-core-mainmenu-more')).toHaveAttribute('src', /\bme[._]/);
});
