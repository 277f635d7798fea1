import { afterEach, beforeEach, expect, it, vi } from 'vitest';

import { createServices, useKeysAsTexts } from '../testing/services';
import { forgetFileNames, nameFiles } from './utils/file-names';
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

/** The code is that of an address without a site. */
const TOO_LARGE = { message: 'core.erroranswertoolarge', errorcode: 'invalidresponse' };
const LONG = 'He said "\\" and [ { : '.repeat(50);
const repeated = (part: string, count: number) => `{"data":[${part.repeat(count)}0]}`;

it('reads an answer of 50 MB about a course', async () => {
  const activity = { id: 1, name: 'Essay', description: LONG, contents: [], dates: [{ label: 'Due', timestamp: 2 }] };
  const text = JSON.stringify({ data: Array.from({ length: 50e6 / JSON.stringify(activity).length }, () => activity) });
  const called = call();
  await pass(0);
  answer.enqueue(new TextEncoder().encode(text));
  answer.close();
  expect(((await called) as unknown[]).at(-1)).toEqual(activity);
});

it.each([
  ['lists that lie in one another', () => `{"data":${'['.repeat(3e6)}${']'.repeat(3e6)}}`],
  ['empty lists', () => repeated('[],', 600_000)],
  ['fields', () => repeated('{"a":1},', 300_000)],
])('refuses to read an answer that is nothing but %s', async (_, write) => {
  const failed = expect(call()).rejects.toMatchObject(TOO_LARGE);
  await pass(0);
  answer.enqueue(new TextEncoder().encode(write()));
  answer.close();
  const parse = vi.spyOn(JSON, 'parse');
  await failed;
  expect(parse).not.toHaveBeenCalled();
});

it('gives up an answer without an end while it arrives', async () => {
  const failed = expect(call()).rejects.toMatchObject(TOO_LARGE);
  const part = new Uint8Array(8 * 1024 * 1024);
  let isOver = false;
  void failed.then(() => (isOver = true));
  for (let i = 0; i < 20 && !isOver; i++) {
    await pass(0);
    answer.enqueue(part);
    await pass(0);
  }
  expect(isOver).toBe(true);
});

it('gives texts with the addresses of their files, and takes back the names', async () => {
  const file = (path: string) => ({ filename: path.split('/').pop(), fileurl: `https://school.example.org/${path}` });
  const record = {
    intro: '<img src="pluginfile:/a.png"> pluginfile:/b.png',
    introattachments: [file('attached/a.png')],
    introfiles: [file('intro/a.png')],
    plugins: [
      { texts: [{ text: '<a href="pluginfile:/an%20O%27s.pdf">' }], fileareas: [{ files: [file("text/an O's.pdf")] }] },
    ],
  };
  const called = call();
  await pass(0);
  // Many servers escape each slash.
  answer.enqueue(new TextEncoder().encode(JSON.stringify({ data: record }).replaceAll('/', '\\/')));
  answer.close();
  const read = (await called) as typeof record;
  expect(read.intro).toContain('"https://school.example.org/intro/a.png#');
  expect(read.intro).toContain(' pluginfile:/b.png');
  expect(read.plugins[0].texts[0].text).toContain('"https://school.example.org/text/an%20O%27s.pdf#');

  expect(JSON.parse(nameFiles(JSON.stringify(read)))).toEqual(record);
  expect(forgetFileNames(read.intro)).toBe('<img src="https://school.example.org/intro/a.png"> pluginfile:/b.png');
});

it('gives no site the key to the files of the user, and compares with what the site has', async () => {
  const picture = '<img src="https://school.example.org/pluginfile/a.png?filekey=4f0&amp;after=1">';
  const provider = createServices().get(CoreWSProvider);
  const called = provider.callByName(
    'https://school.example.org',
    'token',
    'mod_forum_update_post',
    { message: `${picture} New`, link: 'https://school.example.org/pluginfile/a.png?filekey=4f0.b*c%2B。看' },
    TIMEOUT,
    'id',
    { message: picture },
  );
  await pass(0);
  answer.enqueue(ANSWER);
  answer.close();
  await called;

  expect(JSON.parse(String(vi.mocked(fetch).mock.calls[0][1]!.body))).toMatchObject({
    params: {
      message: '<img src="https://school.example.org/pluginfile/a.png?after=1"> New',
      link: 'https://school.example.org/pluginfile/a.png。看',
    },
    original: { message: picture },
  });
});
