import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';

import { expect, test } from '../../testing/e2e';

test.use({ freshBrowser: true, serviceWorkers: 'block' });

test('who opens the application over a bad connection is told so, and can go on', async ({ app, address }) => {
  await app.route('**/assets/lang/*', (route) => route.abort());
  await app.goto(address);
  await expect(app.getByRole('heading', { name: "The app can't be opened" })).toBeVisible();

  await app.unroute('**/assets/lang/*');
  await app.getByRole('button', { name: 'Try again' }).click();
  await expect(app.getByRole('button', { name: 'Add site', exact: true })).toBeVisible();
});

test('a page opens however slowly its scripts come, and whoever waits is told when nothing comes any more', async ({
  app,
  address,
}) => {
  let line: 'fast' | 'slow' | 'silent' = 'fast';
  const host = createServer(async ({ url }, response) => {
    const answer = await fetch(new URL(url!, address));
    const content = Buffer.from(await answer.arrayBuffer());
    response.writeHead(answer.status, {
      'Content-Type': answer.headers.get('Content-Type')!,
      'Cache-Control': answer.headers.get('Cache-Control')!,
    });
    let sent = 0;
    for (; line !== 'fast' && !response.destroyed; await wait(50)) {
      if (line === 'slow' && sent < content.length - 1) {
        response.write(content.subarray(sent, ++sent));
      }
    }
    response.end(content.subarray(sent));
  }).listen(0, '127.0.0.1');
  await once(host, 'listening');

  try {
    await app.clock.install();
    await app.goto(`http://127.0.0.1:${(host.address() as AddressInfo).port}/`);
    await expect(app.getByRole('button', { name: 'Add site', exact: true })).toBeVisible();
    await app.waitForLoadState('networkidle');
    const settings = app.getByRole('button', { name: 'Settings' });

    line = 'silent';
    await settings.click();
    await expect(app.getByText('Loading')).toBeVisible();
    await app.clock.fastForward(31000);
    await expect(app.getByText("This page can't be opened now.")).toBeVisible();
    await expect(app.getByText('Loading')).toBeHidden();
    await app.getByRole('button', { name: 'OK' }).click();

    line = 'slow';
    await settings.click();
    for (let seconds = 0; seconds < 60; seconds += 10) {
      await wait(500);
      await app.clock.fastForward(10000);
    }
    line = 'fast';
    await expect(app.getByRole('heading', { name: 'Settings' })).toBeVisible();
  } finally {
    host.closeAllConnections();
    host.close();
  }
});
