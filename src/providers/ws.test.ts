import { afterEach, beforeEach, expect, it, vi } from 'vitest';

import { createServices, useKeysAsTexts } from '../testing/services';
import { CoreWSProvider } from './ws';

/** How long the site may be silent. */
const TIMEOUT = 15000;
const ANSWER = new TextEncoder().encode(JSON.stringify({ data: { sitename: 'Schule am Fluß' } }));

let answer: ReadableStreamDefaultController<Uint8Array>;

/** Lets time pass, and then what follows from it happen. */
const pass = async (time: number) => {
  vi.advanceTimersByTime(time);
  await new Promise((resolve) => setImmediate(resolve));
};

function call(): Promise<unknown> {
  const services = createServices();
  useKeysAsTexts(services);

  return services
    .get(CoreWSProvider)
    .callAjax('tool_mobile_get_public_config', {}, { siteUrl: 'https://school.example.org', timeout: TIMEOUT });
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (_, request) => {
    const body = new ReadableStream<Uint8Array>({ start: (controller) => void (answer = controller) });
    request!.signal!.addEventListener('abort', () => answer.error(request!.signal!.reason));

    return new Response(body);
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('waits for an answer as long as something of it arrives', async () => {
  const called = call();
  for (const byte of ANSWER) {
    await pass(TIMEOUT - 1000);
    answer.enqueue(Uint8Array.of(byte));
    await pass(0);
  }
  answer.close();
  expect(await called).toEqual({ sitename: 'Schule am Fluß' });
});

it('gives up on a site that falls silent in the middle of its answer', async () => {
  const failed = expect(call()).rejects.toMatchObject({ message: 'core.serverslow', errorcode: 'networkerror' });
  await pass(0);
  answer.enqueue(ANSWER.slice(0, 6));
  await pass(0);
  await pass(TIMEOUT);
  await failed;
});
