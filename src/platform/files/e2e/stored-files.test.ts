import type { Page } from '@playwright/test';

import { findService } from '../../../testing/application';
import { expect, test } from '../../../testing/e2e';

/** Puts files where the application keeps them. */
async function store(page: Page, files: Record<string, string | number[]>): Promise<void> {
  await page.evaluate(async (contents) => {
    for (const [path, content] of Object.entries(contents)) {
      const names = `files/${path}`.split('/');
      const name = names.pop()!;
      let folder = await navigator.storage.getDirectory();
      for (const part of names) {
        folder = await folder.getDirectoryHandle(part, { create: true });
      }
      const stream = await (await folder.getFileHandle(name, { create: true })).createWritable();
      await stream.write(typeof content === 'string' ? content : new Uint8Array(content));
      await stream.close();
    }
  }, files);
  await page.waitForFunction(() => !!navigator.serviceWorker.controller);
}

/** Ten seconds of silence. */
function sound(): number[] {
  const rate = 8000;
  const bytes = Buffer.alloc(44 + 10 * rate, 128);
  bytes.write('RIFF', 0);
  bytes.writeUInt32LE(bytes.length - 8, 4);
  bytes.write('WAVEfmt ', 8);
  bytes.writeUInt32LE(16, 16);
  bytes.writeUInt16LE(1, 20);
  bytes.writeUInt16LE(1, 22);
  bytes.writeUInt32LE(rate, 24);
  bytes.writeUInt32LE(rate, 28);
  bytes.writeUInt16LE(1, 32);
  bytes.writeUInt16LE(8, 34);
  bytes.write('data', 36);
  bytes.writeUInt32LE(bytes.length - 44, 40);

  return [...bytes];
}

test.use({ freshBrowser: true });

test('stored pages come with their styles, but no scripts, and stored sounds play from any place', async ({
  app,
  openNew,
}) => {
  await openNew();
  await store(app, {
    'sites/x/packages/1/start page.html':
      '<link rel="stylesheet" href="css/a%20style.css"><p id="text">grün</p><script src="run.js"></script>',
    'sites/x/packages/1/css/a style.css': 'p { color: rgb(1, 2, 3) }',
    'sites/x/packages/1/run.js': 'document.title = parent.document.title = "stolen"',
    'sites/x/filepool/upload.html': '<p id="text">text</p><script>parent.document.title = "stolen"</script>',
    'sites/x/filepool/sound.wav': sound(),
  });

  const results = await app.evaluate(async () => {
    const frame = async (path: string): Promise<HTMLIFrameElement> => {
      const element = document.createElement('iframe');
      element.src = `stored/${path}`;
      document.body.append(element);
      await new Promise((resolve) => (element.onload = resolve));

      return element;
    };
    const start = (await frame('sites/x/packages/1/start%20page.html')).contentDocument!;
    const text = start.querySelector('#text')!;
    const upload = await frame('sites/x/filepool/upload.html');

    const player = document.createElement('audio');
    player.src = 'stored/sites/x/filepool/sound.wav';
    await new Promise((resolve) => (player.onloadedmetadata = resolve));
    player.currentTime = 8;
    await new Promise((resolve) => (player.onseeked = resolve));
    const part = await fetch(player.src, { headers: { Range: 'bytes=-4' } });

    return {
      text: text.textContent,
      color: getComputedStyle(text).color,
      title: start.title,
      uploadIsApart: upload.contentDocument === null,
      ownTitle: document.title,
      duration: player.duration,
      time: player.currentTime,
      part: [part.status, part.headers.get('Content-Range')],
      missing: (await fetch('stored/sites/x/none')).status,
    };
  });

  expect(results).toEqual({
    text: 'grün',
    color: 'rgb(1, 2, 3)',
    title: '',
    uploadIsApart: true,
    ownTitle: expect.not.stringContaining('stolen'),
    duration: 10,
    time: 8,
    part: [206, 'bytes 80040-80043/80044'],
    missing: 404,
  });
});

test('pictures that were seen are there without the site', async ({ app, site, signIn }) => {
  await signIn();
  const picture = app.locator('page-core-mainmenu-more .core-user-avatar img');
  const open = async (): Promise<void> => {
    await app.getByRole('tab', { name: 'More' }).click();
    await expect(picture).toBeVisible();
  };
  const findStored = async (): Promise<void> => {
    await app.reload();
    await open();
    await expect(picture).toHaveAttribute('src', /\/stored\/sites\/.*mina/, { timeout: 1000 });
  };
  await open();
  await expect(findStored).toPass();

  site.faults.set('*', { kind: 'drop' });
  site.faults.set('file', { kind: 'drop' });
  await expect(findStored).toPass();
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);
});

test('writes end when their worker does, and the next ones work again', async ({ app, signIn }) => {
  await signIn();
  const files = await findService(app, 'writeAt');
  await files.evaluate((service) => service.getFile('large', { create: true }));
  const write = (count: number) =>
    files.evaluate(async (service, length) => {
      const writes = Array.from({ length }, () => service.writeAt('large', 0, new ArrayBuffer(3000000)));

      return (await Promise.allSettled(writes)).at(-1)!.status;
    }, count);
  expect(await write(1)).toBe('fulfilled');
  const interrupted = write(300);
  for (const worker of app.workers()) {
    await worker.evaluate(() => self.name === 'files' && self.close());
  }
  expect(await interrupted).toBe('rejected');
  expect(await write(1)).toBe('fulfilled');
});
