import { findService } from '../../../testing/application';
import { expect, test } from '../../../testing/e2e';

// The reserve of the databases begins anew.
test.use({ freshBrowser: true, serviceWorkers: 'block' });

test('on a device that is full of answers and work, more work is kept and downloads can be deleted', async ({
  app,
  site,
  openCourse,
}) => {
  site.world.addFile('long.bin', 'x'.repeat(12000000), 'application/octet-stream');
  await openCourse('Cell biology');
  const course = app.locator('page-core-course-section');
  const choose = async (name: string): Promise<void> => {
    await course.locator('> ion-header').getByRole('button', { name: 'More options' }).first().click();
    await app.getByRole('menu').getByText(name).click();
  };
  await choose('Show download options');
  await choose('Download course');
  await expect(course.locator('.core-course-selector').getByRole('img', { name: 'Downloaded' })).toBeVisible();
  await app.keyboard.press('Escape');
  const sites = await findService(app, 'getSiteDb');
  const pool = await findService(app, 'clearFilepool');
  await pool.evaluate(
    async (files, [service, url]) => files.downloadFile(service.getCurrentSiteId(), url, 'mod_page', 1),
    [sites, site.fileUrl('long.bin')] as const,
  );

  const devtools = await app.context().newCDPSession(app);
  const { origin } = new URL(app.url());
  const getReserve = (): Promise<number> =>
    app.evaluate(async () => {
      const file = await (await navigator.storage.getDirectory()).getFileHandle('reserve').catch(() => undefined);

      return (await file?.getFile())?.size ?? 0;
    });
  const whole = 8 * 1024 * 1024;
  await expect.poll(getReserve).toBe(whole);
  const { usage } = await devtools.send('Storage.getUsageAndQuota', { origin });
  await devtools.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: usage + 50000 });

  const db = await sites.evaluateHandle((service) => service.getSiteDb());
  await db.evaluate((opened) => opened.execute('CREATE TABLE essays (id TEXT, data TEXT)'));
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
  expect(await getReserve(), 'answers leave the reserve').toBeGreaterThan(whole / 2);
  expect(await fill('essays', 300000), 'work').toBeGreaterThan(5);
  expect(await fill('wscache', 3000), 'answers').toBe(0);

  await choose('Manage storage');
  const storage = app.locator('page-addon-storagemanager-course-storage');
  const question = app.getByRole('alertdialog');
  await storage.getByRole('button', { name: 'Delete what is stored of the course' }).click();
  await question.getByRole('button', { name: 'Delete' }).click();
  await expect(storage.getByText('What is a cell?', { exact: true })).toBeHidden();
  await expect(question).toBeHidden();
  await app.goBack();

  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByText('App settings').click();
  await app.getByText('Space usage').click();
  const page = app.locator('page-core-settings-space-usage');
  await page.getByRole('button', { name: 'Delete the files?' }).click();
  await question.getByRole('button', { name: 'Delete' }).click();
  await expect(page.getByText('Entries: 0')).toHaveCount(2);
  await expect(question).toBeHidden();
  await expect.poll(getReserve, 'there is room for it again').toBe(whole);
  expect(await db.evaluate((opened) => opened.countRecords('essays'))).toBeGreaterThan(5);
});
