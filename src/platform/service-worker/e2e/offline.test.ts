import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';

import { type Page, expect, test } from '@playwright/test';

import { WWW } from '../../../../tools/files';
import { serveApplication } from '../../../../tools/serve';

async function serve(folder: string, port = 0): Promise<Server> {
  const server = serveApplication(folder);
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve));

  return server;
}

async function stop(server: Server): Promise<void> {
  server.closeAllConnections();
  await new Promise((resolve) => server.close(resolve));
}

/** Resolves once a whole build is stored and serves the page. */
async function waitForWorker(page: Page): Promise<void> {
  await page.waitForFunction(() => !!navigator.serviceWorker.controller);
}

const addSite = (page: Page) => page.getByRole('button', { name: 'Add site', exact: true });

test('the application opens without a connection after the first visit, pages included that were never opened', async ({
  page,
}) => {
  const server = await serve(WWW);
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  await waitForWorker(page);
  await stop(server);

  await page.reload();
  await expect(addSite(page)).toBeVisible();
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('ServiceWorker.enable');
  // As browsers do it that need the memory. They never ask again for a script that has failed.
  const isStopped = setInterval(() => void devtools.send('ServiceWorker.stopAllWorkers').catch(() => undefined), 10);
  await addSite(page).click();
  await expect(page.getByPlaceholder('Site address')).toBeVisible();
  clearInterval(isStopped);
  expect(
    await page.evaluate(() =>
      Promise.all(
        ['briefcase', 'pricetags-outline'].map(async (name) => (await fetch(`assets/ionicons/svg/${name}.svg`)).ok),
      ),
    ),
    'icons of another page and of a closed tab',
  ).toEqual([true, true]);
});

test('what a browser has deleted of the stored application comes back with the next visit', async ({ page }) => {
  const server = await serve(WWW);
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  await waitForWorker(page);
  const count = () =>
    page.evaluate(async () => {
      const stores = await Promise.all((await caches.keys()).map((name) => caches.open(name)));

      return Math.max(...(await Promise.all(stores.map(async (store) => (await store.keys()).length))));
    });
  const whole = await count();
  await page.evaluate(async () => Promise.all((await caches.keys()).map((name) => caches.delete(name))));
  await page.reload();
  await expect.poll(count).toBe(whole);
  await stop(server);
  await page.reload();
  await expect(addSite(page)).toBeVisible();
});
