import type { Page } from '@playwright/test';

import type { PracticeSite } from '@site/server';

import { WWW } from '../../../../tools/files';
import { serve } from '../../../../tools/serve';
import { expect, test } from '../../../testing/e2e';
import { signInByHand } from '../../../testing/sessions';

const COURSE = 4;

/** Reaches for the files, the window and the storage of others, and opens a page as if the user had tapped. */
const HOSTILE = `
  const tell = (text) => (document.querySelector('h1').textContent += ', ' + text);
  localStorage.diary = 'of the game';
  document.cookie = 'flood=' + 'x'.repeat(4000) + '; domain=calvenor.localhost; path=/';
  for (const path of ['2/marks.html', '../2/marks.html', '..%2F2%2Fmarks.html', '%2E%2E%2F2%2Fmarks.html']) {
    fetch(path).then((answer) => answer.ok && tell('read ' + path));
  }
  parent.eval('top.postMessage({ "calvenor-package": { type: "link", url: "https://evil.example/" } }, "*")');
  setInterval(() => {
    for (let i = 0; i < top.length; i++) {
      try { if (top.frames[i] !== parent) tell('reached ' + top.frames[i].frames[0].location); } catch {}
    }
  }, 100);`;
const DIARY = `document.querySelector('h1').textContent = 'Found ' + (localStorage.diary || 'nothing');`;

// Both addresses get an account of their own.
test.use({ freshBrowser: true });

/** A text with pages of two authors. */
async function openText(page: Page, site: PracticeSite, address: string): Promise<void> {
  const frames = Object.entries({ '1/game': HOSTILE, '2/marks': DIARY }).map(([name, script]) => {
    site.world.addFile(`text/${name}.html`, `<h1>Here</h1><script>${script}</script>`, 'text/html');

    // A site reads such an address as well.
    return `<iframe title="${name}" src="${site.fileUrl(`text/${name}.html`).replace('text/', 'text%2F')}"></iframe>`;
  });
  // What calls itself a document must not take the application's place.
  const login = '<body onclick="top.location.href = `about:blank`">Sign in again';
  site.world.addFile('text/rules.pdf', login, 'text/html');
  frames.push(`<iframe title="rules" src="${site.fileUrl('text/rules.pdf')}"></iframe>`);
  site.world.getCourse(COURSE)!.summary = frames.join('<p>and</p>');

  await page.goto(address);
  await signInByHand(page, site, 'mina');
  await page.getByRole('button', { name: 'Search courses' }).click();
  await page.getByPlaceholder('Search').fill('Arabic');
  await page.getByPlaceholder('Search').press('Enter');
  await page.getByText('Arabic for beginners').first().click();
  await page.getByRole('button', { name: 'Show more' }).click();
}

test('pages of two authors run side by side, and none reaches, reads or opens anything', async ({
  page,
  site,
  address,
}) => {
  await openText(page, site, address.replace('127.0.0.1', 'calvenor.localhost'));
  const titleIn = (name: string) => page.frameLocator(`iframe[title="${name}"]`).frameLocator('iframe').locator('h1');

  await expect(titleIn('1/game')).toHaveText('Here');
  await expect(titleIn('2/marks')).toHaveText('Found nothing');
  // Everything that the page tries has had its time.
  await page.waitForTimeout(500);
  await expect(titleIn('1/game')).toHaveText('Here');
  expect(page.context().pages()).toHaveLength(1);
  const cookies = await page.context().cookies(address.replace('127.0.0.1', 'calvenor.localhost'));
  expect(cookies.filter(({ name }) => name === 'flood')).toEqual([]);
  await page.locator('iframe[title="rules"]').click();
  await expect(titleIn('2/marks')).toBeVisible();
});

test('on a host with one origin the page that the user starts takes the place of the other one', async ({
  page,
  site,
}) => {
  const { port, stop } = await serve(WWW, undefined, {}, true);
  await openText(page, site, `http://127.0.0.1:${port}/`);
  // The frame around a page takes the address of their folder for a moment.
  const running = () => page.frames().filter((frame) => /\/package\/./.test(frame.url()));
  const start = page.getByRole('button', { name: 'Start the interactive parts' });
  // On a busy machine the first page may be too slow to begin by itself, and is offered like the other one.
  await expect.poll(async () => running().length + (await start.count())).toBe(2);

  for (let turn = 0; turn < 2; turn++) {
    const [before] = running();
    await start.first().click();
    await expect(start).toHaveCount(1);
    await expect.poll(() => running().filter((frame) => frame !== before).length).toBe(1);
    expect(running()).toHaveLength(1);
    await expect(running()[0].locator('h1')).toHaveText(/^(Here|Found nothing)$/);
  }
  stop();
});
