import type { Page } from '@playwright/test';
import type { PracticeSite } from '@site/server';

import { findService } from '../../../testing/application';
import { expect, test } from '../../../testing/e2e';

const RESERVE = 8 * 1024 * 1024;
const FILE = 'long.bin';

// The reserve of the databases begins anew.
test.use({ freshBrowser: true, serviceWorkers: 'block' });

async function getReserve(app: Page): Promise<number> {
  return app.evaluate(async () => {
    const file = await (await navigator.storage.getDirectory()).getFileHandle('reserve').catch(() => undefined);

    return (await file?.getFile())?.size ?? 0;
  });
}

function findPage(site: PracticeSite): number {
  return site.world.courses
    .flatMap(({ sections }) => sections.flatMap(({ modules }) => modules))
    .find(({ name }) => name === 'What is a cell?')!.id;
}

/** Stores files for an activity of the course. */
async function download(app: Page, site: PracticeSite, count = 1, size = 12000000): Promise<void> {
  const names = [FILE, ...Array.from({ length: count - 1 }, (_, i) => `${i}.bin`)];
  names.forEach((name) => site.world.addFile(name, 'x'.repeat(size), 'application/octet-stream'));
  await (
    await findService(app, 'clearFilepool')
  ).evaluate(
    async (files, [sites, urls, id]) => {
      const siteId = sites.getCurrentSiteId();
      await files.downloadPackage(siteId, 'AddonModPage', id, () =>
        Promise.all(urls.map((url) => files.downloadFile(siteId, url, 'AddonModPage', id))),
      );
    },
    [await findService(app, 'getSiteDb'), names.map((name) => site.fileUrl(name)), findPage(site)] as const,
  );
}

/** Of the file and of its activity. */
async function getStates(app: Page, site: PracticeSite): Promise<string[]> {
  await expect(app.getByRole('tab', { name: 'More' })).toBeVisible();

  return (await findService(app, 'clearFilepool')).evaluate(
    async (files, [sites, url, id]) => {
      const siteId = sites.getCurrentSiteId();

      return [await files.getFileStateByUrl(siteId, url), await files.getPackageStatus(siteId, 'AddonModPage', id)];
    },
    [await findService(app, 'getSiteDb'), site.fileUrl(FILE), findPage(site)] as const,
  );
}

/** Leaves room for nothing. */
async function useUp(app: Page, site: PracticeSite, hasReserve: boolean, count?: number, size?: number) {
  await download(app, site, count, size);
  await expect.poll(() => getReserve(app)).toBe(RESERVE);

  const devtools = await app.context().newCDPSession(app);
  const { origin } = new URL(app.url());
  if (!hasReserve) {
    await app.evaluate(async () => (await navigator.storage.getDirectory()).removeEntry('reserve'));
  }
  const { usage } = await devtools.send('Storage.getUsageAndQuota', { origin });
  await devtools.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: usage + 50000 });

  const db = await (await findService(app, 'getSiteDb')).evaluateHandle((sites) => sites.getSiteDb());
  /** Writes rows until there is no room, and gives their number. */
  const fill = (table: string, length: number): Promise<number> =>
    db.evaluate(
      async (opened, [name, size]) => {
        for (let count = 0; ; count++) {
          try {
            await opened.insertRecord(name, { id: `${size} ${count}`, data: 'x'.repeat(size) });
          } catch {
            return count;
          }
        }
      },
      [table, length] as const,
    );
  await fill('wscache', 300000);
  await fill('wscache', 3000);

  return { db, fill };
}

async function deleteCourse(app: Page): Promise<void> {
  await app
    .locator('page-core-course-section > ion-header')
    .getByRole('button', { name: 'More options' })
    .first()
    .click();
  await app.getByRole('menu').getByText('Manage storage').click();
  const storage = app.locator('page-addon-storagemanager-course-storage');
  await storage.getByRole('button', { name: 'Delete what is stored of the course' }).click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(storage.getByText('What is a cell?', { exact: true })).toBeHidden();
  await expect(app.getByRole('alertdialog')).toBeHidden();
  await app.goBack();
}

async function deleteAccountFiles(app: Page): Promise<void> {
  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByText('App settings').click();
  await app.getByText('Space usage').click();
  const usage = app.locator('page-core-settings-space-usage');
  await usage.getByRole('button', { name: 'Delete the files?' }).click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(usage.getByText('Entries: 0')).toHaveCount(2);
  await expect(usage.getByText('0 B')).toHaveCount(2);
  await expect(app.getByRole('alertdialog')).toBeHidden();
}

test('answers leave the last room to work, and work leaves some to deletions', async ({ app, site, openCourse }) => {
  await openCourse('Cell biology');
  const { db, fill } = await useUp(app, site, true);
  expect(await getReserve(app)).toBeGreaterThan(RESERVE / 2);
  await db.evaluate((opened) => opened.execute('CREATE TABLE essays (id TEXT, data TEXT)'));
  const essays = await fill('essays', 300000);
  expect(essays).toBeGreaterThan(5);
  expect(await fill('wscache', 3000)).toBe(0);

  await deleteCourse(app);
  await db.evaluate((opened) => opened.insertRecord('wscache', { id: 'after', data: 'at once' }));
  await expect.poll(() => getReserve(app), 'there is room for it again').toBe(RESERVE);
  expect(await db.evaluate((opened) => opened.countRecords('essays'))).toBe(essays);
});

test('a start on a full device leaves nothing of the reserve to answers', async ({ app, site, openCourse }) => {
  await openCourse('Cell biology');
  await useUp(app, site, true);
  await app.reload();
  await expect(app.getByRole('tab', { name: 'More' })).toBeVisible();
  expect(await getReserve(app)).toBeGreaterThan(RESERVE / 2);
});

test('many small files make room together', async ({ app, site, openCourse }) => {
  await openCourse('Cell biology');
  await useUp(app, site, false, 60, 5000);
  await deleteAccountFiles(app);
});

for (const [what, remove] of [
  ['a course', deleteCourse],
  ['an account', deleteAccountFiles],
] as const) {
  test(`the files of ${what} can be deleted where even their records find no room`, async ({
    app,
    site,
    openCourse,
  }) => {
    await openCourse('Cell biology');
    await useUp(app, site, false);
    await remove(app);
    await expect.poll(() => getReserve(app)).toBe(RESERVE);
    expect(await getStates(app, site)).toEqual(['notdownloaded', 'notdownloaded']);

    // The next start doesn't take for lost what has been downloaded again.
    const devtools = await app.context().newCDPSession(app);
    await devtools.send('Storage.overrideQuotaForOrigin', { origin: new URL(app.url()).origin });
    await download(app, site);
    await app.reload();
    expect(await getStates(app, site)).toEqual(['downloaded', 'downloaded']);
  });
}

test('a file that is gone when the application ends does not count as downloaded', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('Cell biology');
  await download(app, site);
  await (
    await findService(app, 'clearFilepool')
  ).evaluate(
    async (files, [sites, databases, url]) => {
      const { path } = await files.getFileRecordByUrl(sites.getCurrentSiteId(), url);
      await databases.lose((await sites.getSiteDb()).name, [path]);
    },
    [await findService(app, 'getSiteDb'), await findService(app, 'lose'), site.fileUrl(FILE)] as const,
  );
  await app.reload();
  expect(await getStates(app, site)).toEqual(['notdownloaded', 'notdownloaded']);
});
