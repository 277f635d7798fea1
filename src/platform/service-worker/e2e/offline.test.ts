import { cpSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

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

const addSite = (page: Page) => page.getByRole('button', { name: 'Add', exact: true });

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

test('the stored build opens at once, the newer one at the next start, and an open page keeps its own', async ({
  page,
  context,
}) => {
  const folder = mkdtempSync(join(tmpdir(), 'build-'));
  cpSync(WWW, folder, { recursive: true });
  const server = await serve(folder);
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

  try {
    await page.goto(address);
    await waitForWorker(page);
    await page.reload();
    await expect(addSite(page)).toBeVisible();

    // The new build has another main script and other texts, and nothing is left of the old one.
    const main = readdirSync(folder).find((name) => /^main-.*\.js$/.test(name))!;
    const change = (file: string, text: string, by: string): void =>
      writeFileSync(join(folder, file), readFileSync(join(folder, file), 'utf8').replaceAll(text, by));
    writeFileSync(join(folder, 'main-NEWBUILD.js'), readFileSync(join(folder, main)));
    rmSync(join(folder, main));
    change('index.html', main, 'main-NEWBUILD.js');
    change('service-worker.js', main, 'main-NEWBUILD.js');
    const id = /id:"([0-9a-f]{16})"/.exec(readFileSync(join(folder, 'service-worker.js'), 'utf8'))![1];
    change('service-worker.js', id, 'newnewnewnewnewn');
    change('assets/lang/en.json', '"core.add":"Add"', '"core.add":"Add a site"');

    const second = await context.newPage();
    await second.goto(address);
    const isReady = async (): Promise<boolean> => {
      // In this order: the new one may begin between the two.
      const isStored = (await caches.keys()).includes('application-newnewnewnewnewn');
      const { installing, waiting, active } = (await navigator.serviceWorker.getRegistration())!;

      return isStored && !installing && !waiting && active?.state === 'activated';
    };
    await expect.poll(() => second.evaluate(isReady), { timeout: 40000 }).toBe(true);

    const texts = (opened: Page): Promise<string> =>
      opened.evaluate(
        async () => ((await (await fetch('assets/lang/en.json')).json()) as Record<string, string>)['core.add'],
      );
    const third = await context.newPage();
    await third.goto(address);
    expect(await Promise.all([page, second, third].map(texts))).toEqual(['Add', 'Add', 'Add a site']);
    await addSite(page).click();
    await expect(page.getByPlaceholder('Site address')).toBeVisible();
  } finally {
    await stop(server);
    rmSync(folder, { recursive: true });
  }
});
