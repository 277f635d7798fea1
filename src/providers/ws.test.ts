import { type RequestListener, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';

import { expect, it } from 'vitest';

import { createServices, useKeysAsTexts } from '../testing/services';
import { CoreWSProvider } from './ws';

/** How long the site may be silent. */
const TIMEOUT = 300;

async function callWith(answer: RequestListener): Promise<unknown> {
  const server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, resolve));
  const services = createServices();
  useKeysAsTexts(services);
  const siteUrl = `http://localhost:${(server.address() as AddressInfo).port}`;

  return services
    .get(CoreWSProvider)
    .callAjax('tool_mobile_get_public_config', {}, { siteUrl, timeout: TIMEOUT })
    .finally(() => server.close().closeAllConnections());
}

it('waits for an answer as long as something of it arrives', async () => {
  const text = JSON.stringify({ data: { sitename: 'Schule am Fluß' } });
  const answer = await callWith(async (_, response) => {
    for (const byte of Buffer.from(text)) {
      response.write(Buffer.from([byte]));
      await pause(TIMEOUT / 20);
    }
    response.end();
  });
  expect(answer).toEqual({ sitename: 'Schule am Fluß' });
});

it.each([
  ['does not answer', ''],
  ['stops in the middle of its answer', '{"data"'],
])('gives up on a site that %s', async (_, text) => {
  await expect(callWith((_request, response) => void (text && response.write(text)))).rejects.toMatchObject({
    message: 'core.serverslow',
    errorcode: 'networkerror',
  });
});
