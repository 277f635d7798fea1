import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import type { Locator, Page } from '@playwright/test';

import { addEvent } from '@addon/calendar/practice';
import { submissionsAt } from '@addon/mod/assign/practice/assignments';

import { ANDROID_WWW } from '../../../tools/phone';
import { expect } from '../../testing/e2e';
import { startBrowser } from '../../testing/own-browser';
import { phoneTest as test } from '../../testing/phone/e2e';
import { Phone, type PhoneNotification } from '../../testing/phone/phone';
import { signInByHand } from '../../testing/sessions';

test.use({ content: ['addon/mod/assign', 'addon/mod/resource'] });

const expectPicture = (picture: Locator): Promise<void> =>
  expect
    .poll(() => picture.evaluate((image: HTMLImageElement) => image.complete && image.naturalWidth))
    .toBeGreaterThan(0);

test('a download opens in another program, and everything opens again without a connection', async ({
  phone,
  openCourseOnPhone,
}) => {
  const { page } = phone;
  const course = page.locator('page-core-course-section');
  const open = (name: string): Promise<void> => page.getByRole('button', { name, exact: true }).click();
  await openCourseOnPhone('A shelf for everything');
  await course.locator('ion-header').getByRole('button', { name: 'More options' }).first().click();
  await page.getByRole('menuitem', { name: 'Download course' }).click();
  await expect(page.getByRole('menuitem')).toHaveCount(0);

  await phone.setNetwork('none');
  await phone.open();
  await page.getByRole('article').getByRole('button', { name: 'A shelf for everything', exact: true }).first().click();
  await open('Lighthouse');
  await expectPicture(page.getByRole('img', { name: 'lighthouse.svg' }));
  await phone.pressBack();
  await open('Guide to the island');
  await expect(
    page.frameLocator('core-iframe iframe').frameLocator('iframe').getByText('The first guide'),
  ).toBeVisible();
  await phone.pressBack();
  await open('Rules on board');
  await open('Open the file');
  await expect.poll(() => phone.opened).toEqual([expect.stringMatching(/^rules.*\.pdf \(application\/pdf\)$/)]);
});

test('a photo that was handed in without a connection outlives a restart, and is sent', async ({
  phone,
  site,
  openCourseOnPhone,
}) => {
  const { page } = phone;
  const form = page.locator('page-addon-mod-assign-edit');
  await openCourseOnPhone('Writing workshop');
  await page.getByRole('button', { name: 'Reading diary', exact: true }).click();
  await expectPicture(page.getByRole('img', { name: 'A cog under sail' }));
  await phone.setNetwork('none');
  await page.getByRole('button', { name: 'Edit submission' }).click();

  phone.picture = phone.files.add('1766500000000.jpg', 'a picture of the diary');
  await form.getByRole('button', { name: 'Add file' }).click();
  // What has only begun to open takes no taps yet.
  await expect(page.locator('.action-sheet-button').first()).toBeFocused();
  await page.getByRole('button', { name: 'Take a photo' }).click();
  await expect(form.getByText('1766500000000.jpg')).toBeVisible();
  await form.getByRole('button', { name: 'Save' }).click();
  await expect(page.getByText('Not sent yet')).toBeVisible();

  await phone.open();
  await expect(page.getByRole('article').first()).toBeVisible();

  // Over mobile data it goes out too, unless the user doesn't want that.
  await page.getByRole('tab', { name: 'More' }).click();
  await page.getByText('App settings').click();
  await page.getByText('Synchronisation').click();
  await page.getByRole('switch', { name: 'Only over Wi-Fi' }).click();
  await phone.pressBack();
  await phone.pressBack();
  await phone.setNetwork('4g');
  await page.locator('page-core-mainmenu-more').getByText('Not sent yet').click();
  await expect(page.getByText('Waits for Wi-Fi')).toBeVisible();
  await phone.pressBack();
  await phone.setNetwork('wifi');
  await expect.poll(() => submissionsAt(site.world).flatMap(({ files }) => files).length).toBe(1);
});

test('a file that another program shares waits until its account is chosen', async ({ phone, signInOnPhone }) => {
  const { page } = phone;
  await phone.share({ 'Diary.txt': 'Monday' });
  // The question stands over the menu for which this waits.
  const signedIn = signInOnPhone();
  const choice = page.locator('page-core-shared-files-choose-site');
  await expect(choice.getByText('Diary.txt')).toBeVisible();
  await phone.share({ 'Photo.jpg': 'a picture' });
  await expect(choice.getByText('Photo.jpg')).toBeVisible();
  await choice.getByText('Mina Sato').click();
  await expect(page.getByText('Kept for Mina Sato')).toBeVisible();
  await signedIn;
});

test('the back button closes what is open, goes back page by page, and at last leaves the application', async ({
  phone,
  openCourseOnPhone,
}) => {
  const { page } = phone;
  const course = page.locator('page-core-course-section');
  await openCourseOnPhone('Writing workshop');
  await course.locator('ion-header').getByRole('button', { name: 'More options' }).first().click();
  await expect(page.getByRole('menu')).toBeVisible();
  await phone.pressBack();
  await expect(page.getByRole('menu')).toHaveCount(0);
  await expect(course).toBeVisible();
  await phone.pressBack();
  await expect(course).toHaveCount(0);
  expect(phone.isLeft).toBe(false);
  // The phone hears a moment later that there is nothing to go back to.
  await expect(async () => {
    await phone.pressBack();
    expect(phone.isLeft).toBe(true);
  }).toPass();
});

test('links open the application, also while it runs', async ({ phone, site, signInOnPhone }) => {
  const { page } = phone;
  const linkTo = (course: string): string => {
    const { id } = site.world.courses.find(({ fullname }) => fullname === course)!;

    return `calvenor://open?url=${encodeURIComponent(`${site.url}/course?id=${id}`)}`;
  };
  const courseOf = (name: string): Locator => page.locator('page-core-course-section').getByRole('heading', { name });
  await signInOnPhone();
  await phone.openLink(linkTo('Cell biology'));
  await expect(courseOf('Cell biology')).toBeVisible();
  await phone.open(linkTo('Writing workshop'));
  await expect(courseOf('Writing workshop')).toBeVisible();
});

test('a login in a window over the application comes back into it', async ({ phone, site }) => {
  const { page } = phone;
  site.publicConfig.typeoflogin = 3;
  await phone.open();
  await page.getByRole('button', { name: 'Add site', exact: true }).click();
  await page.getByPlaceholder('Site address').fill(site.url);
  await page.getByRole('button', { name: 'Connect' }).click();
  await page.getByRole('button', { name: 'OK' }).click();
  await expect.poll(() => phone.opened).toHaveLength(1);

  const body = new URLSearchParams({ username: 'mina', password: 'practice' });
  const { headers } = await fetch(phone.opened[0], { method: 'POST', body, redirect: 'manual' });
  await phone.visit(headers.get('location')!);
  await expect(page.getByRole('tab', { name: 'More' })).toBeVisible();
});

test('a reminder waits in the phone, and its tap leads to the event', async ({ phone, site, signInOnPhone }) => {
  const { page } = phone;
  addEvent(site.world, 'mina', { name: 'Choir', timestart: site.world.time + 2 * 86400 });
  await signInOnPhone();
  await page.getByRole('tab', { name: 'Calendar' }).click();
  const getReminder = (): PhoneNotification | undefined =>
    [...phone.notifications.values()].find(({ title }) => title.includes('Choir'));
  await expect.poll(getReminder).toBeDefined();

  await phone.tapNotification(getReminder()!.id);
  await expect(page.locator('page-addon-calendar-event').getByText('Choir').first()).toBeVisible();
});

test('a package runs its scripts on a host of its own, and finds nothing else from there', async ({ site }) => {
  const profile = mkdtempSync(join(tmpdir(), 'phone-'));
  // Private windows, in which the other tests run, refuse storage to frames of other hosts.
  const browser = await startBrowser(profile);
  const { page } = browser;
  const phone = await Phone.start(page, ANDROID_WWW);
  await phone.open();
  await signInByHand(page, site, 'mina');
  await page.getByRole('article').getByRole('button', { name: 'A shelf for everything', exact: true }).first().click();
  await page
    .locator('page-core-course-section ion-header')
    .getByRole('button', { name: 'More options' })
    .first()
    .click();
  await page.getByRole('menuitem', { name: 'Download course' }).click();
  await expect(page.getByRole('menuitem')).toHaveCount(0);
  await page.getByRole('button', { name: 'Guide to the island', exact: true }).click();
  const guide = page.frameLocator('core-iframe iframe').frameLocator('iframe');
  await expect(guide.getByText('The first guide')).toBeVisible();
  await expectApart(page);

  browser.kill();
  await browser.ended;
  phone.dispose();
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
});

/** Whatever the scripts of a package try, they find their own files and nothing else. */
async function expectApart(page: Page): Promise<void> {
  const scripts = page.frames().find((frame) => frame.url().includes('/package/'))!;
  expect(new URL(scripts.url()).host).toMatch(/^[0-9a-f]{32}\.localhost$/);
  const found = await scripts.evaluate(async () => {
    const application = 'http://localhost/';
    const frame = document.body.appendChild(document.createElement('iframe'));
    const load = (name: string, src: string): Promise<string> =>
      new Promise((done) => {
        const element = Object.assign(document.createElement(name), { src });
        element.onload = () => done('loaded');
        element.onerror = () => done('refused');
        document.body.append(element);
      });
    const attempts: Record<string, () => unknown> = {
      'the application': () => top!.document.title,
      'its files': async () => (await fetch(`${application}index.html`)).status,
      'its scripts': () => load('script', `${application}cordova.js`),
      'the same from an empty frame': async () =>
        (await (frame.contentWindow as Window & typeof globalThis).fetch(`${application}index.html`)).status,
      'files beside its own': async () => (await fetch('..%2F..%2Findex.html')).status,
      'another host': () => load('img', 'http://other.localhost/package/1/a.svg'),
      'its own': async () => (await fetch('index.html')).status,
    };
    const results: Record<string, unknown> = {};
    for (const [name, attempt] of Object.entries(attempts)) {
      try {
        results[name] = await attempt();
      } catch (error) {
        results[name] = (error as Error).name;
      }
    }

    return results;
  });
  expect(found).toEqual({
    'the application': 'SecurityError',
    'its files': 'TypeError',
    'its scripts': 'refused',
    'the same from an empty frame': 'TypeError',
    'files beside its own': 404,
    'another host': 'refused',
    'its own': 200,
  });
}
