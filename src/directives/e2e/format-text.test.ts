import type { Page } from '@playwright/test';

import type { PracticeSite } from '@site/server';

import { expect, test } from '../../testing/e2e';

const COURSE = 4;

/** Opens the page of a course that shows the text as its summary. */
async function show(app: Page, site: PracticeSite, signIn: () => Promise<void>, summary: string): Promise<void> {
  site.world.getCourse(COURSE)!.summary = summary;
  await signIn();
  await app.getByRole('button', { name: 'Search courses' }).click();
  await app.getByPlaceholder('Search').fill('Arabic');
  await app.getByPlaceholder('Search').press('Enter');
  await app.getByText('Arabic for beginners').first().click();
}

test('a hostile text shows its words, runs nothing and stays in its place', async ({ app, site, signIn }) => {
  site.world.addFile(
    'text/game.html',
    '<p></p><script>document.querySelector("p").textContent = "A game"; try { top.ran = 8 } catch {}</script>',
    'text/html',
  );
  await show(
    app,
    site,
    signIn,
    `<p>Before</p><script>window.ran = 1</script><img src="/none" alt="" onerror="window.ran = 2">
     <svg onload="window.ran = 3"></svg><details open ontoggle="window.ran = 4">Inside</details>
     <iframe srcdoc="<script>parent.ran = 5</script>"></iframe><iframe src="javascript:parent.ran = 6"></iframe>
     <iframe title="own" src="${app.url()}index.html"></iframe>
     <iframe title="Game" src="${site.fileUrl('text/game.html')}"></iframe>
     <iframe title="Plan" src="https://evil.example/no-document.pdf"></iframe>
     <a href="javascript:window.ran = 7">Tap me</a> <a href="file:///etc/passwd">Program</a>
     <style>ion-header { display: none }</style><form action="https://evil.example"><button>Send</button></form>
     <div class="core-cover" style="position: fixed; inset: -2000px">Cover</div>
     <p>After <b>all`,
  );
  await app.getByRole('button', { name: 'Show more' }).click();
  await expect(app.getByText('After all')).toBeVisible();
  await expect(app.getByRole('link', { name: 'Plan' })).toBeVisible();

  // It plays, but on an origin of its own.
  await expect(app.frameLocator('iframe[title="Game"]').frameLocator('iframe').getByText('A game')).toBeVisible();

  await app.getByText('Tap me').dispatchEvent('click');
  await app.getByText('Program').dispatchEvent('click');
  await app.getByRole('button', { name: 'Send' }).dispatchEvent('click');
  // What lies over everything else would take these taps.
  await app.getByRole('button', { name: 'Enrol me' }).click({ trial: true });
  await app.getByRole('button', { name: 'Back' }).click();
  await expect(app.getByPlaceholder('Search')).toBeVisible();
  expect(await app.evaluate(() => (window as any).ran)).toBeUndefined();
  expect(app.context().pages()).toHaveLength(1);
});

test('a text shows its pictures, one language and its formulas, and its links open', async ({ app, site, signIn }) => {
  site.world.addFile(
    'text/wide.svg',
    '<svg xmlns="http://www.w3.org/2000/svg" width="1600" height="400"><rect width="1600" height="400"/></svg>',
    'image/svg+xml',
  );
  await show(
    app,
    site,
    signIn,
    `<p><a href="https://example.org/cells">Cells</a> <span class="multilang" lang="en">Good day</span>
     <span class="multilang" lang="de">Guten Tag</span></p><p>\\(\\frac{a}{b}\\) and $$ \\wrong{x} $$</p>
     <ol><li><img alt="Wide" src="${site.fileUrl('text/wide.svg')}"></li>
     <li><video src="${site.fileUrl('text/film.mp4')}" poster="${site.fileUrl('text/film.png')}"></video></li></ol>`,
  );

  await expect(app.getByText('Good day')).toBeVisible();
  await expect(app.getByText('Guten Tag')).toHaveCount(0);
  await expect(app.locator('.katex mfrac')).toHaveCount(1);

  await app.context().route('https://example.org/**', (route) => route.fulfill({ body: 'Cells on the web' }));
  // For this the browser has a menu.
  await app.getByRole('link', { name: 'Cells' }).click({ button: 'right' });
  const opened = app.waitForEvent('popup');
  await app.getByRole('link', { name: 'Cells' }).click();
  await expect((await opened).getByText('Cells on the web')).toBeVisible();
  await (await opened).close();
  expect(app.context().pages()).toHaveLength(1);

  await app.getByRole('button', { name: 'Show more' }).click();
  const picture = app.locator('core-format-text').getByAltText('Wide');
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(1600);
  expect((await picture.boundingBox())!.width).toBeLessThan(390);

  // Wherever it is pasted, nobody gets the key to the user's files.
  const pasted = app.evaluate(
    () =>
      new Promise<string>((resolve) =>
        document.addEventListener('paste', (event) => resolve(event.clipboardData!.getData('text/html'))),
      ),
  );
  await picture.evaluate((image) => getSelection()!.selectAllChildren(image.closest('ol')!));
  await app.keyboard.press('ControlOrMeta+c');
  await app.keyboard.press('ControlOrMeta+v');
  expect(await pasted).toContain('<ol><li>');
  expect(await pasted).toContain(` src="${site.fileUrl('text/wide.svg')}"`);
  expect(await pasted).toContain(` src="${site.fileUrl('text/film.mp4')}"`);
  expect(await pasted).not.toContain('filekey');

  await picture.press('Enter');
  await app.getByRole('button', { name: 'Close' }).click();
  await expect(picture).toBeFocused();
  await app.setViewportSize({ width: 1280, height: 800 });
  await picture.click();
  await expect.poll(async () => (await app.locator('page-core-viewer-image img').boundingBox())?.width).toBe(1280);
  await app.getByRole('button', { name: 'Close' }).click();
  await app.getByRole('button', { name: 'Show less' }).click();
});

test('a text of a megabyte with 200 pictures leaves the screen to the user', async ({ app, site, openCourse }) => {
  const paragraph = `<p>Lorem <b>ipsum</b> ${'dolor sit amet '.repeat(10)}</p>`;
  const pictures = Array.from({ length: 200 }, () => `<img alt="" src="${site.fileUrl('user/icon/mina.svg')}">`).join(
    '',
  );
  const content = `<div>${paragraph.repeat(5000)}${pictures}</div><p>The end</p>`;
  site.world.addModule(2, 1, { modname: 'page', name: 'A long story', data: { content } });
  await openCourse('Cell biology');
  // How much of it is there when something else gets its turn.
  const drawn = app.evaluate(async () => {
    const count = (): number => document.querySelectorAll('page-core-course-activity core-format-text p').length;
    while (!count()) {
      await new Promise((resolve) => setTimeout(resolve));
    }

    return count();
  });
  await app.getByRole('button', { name: 'A long story', exact: true }).click();
  expect(await drawn).toBeLessThan(2500);
  await app.goBack();
  await expect(app.getByRole('button', { name: 'A long story', exact: true })).toBeVisible();
});

test('the pictures of a text that was read once show without a connection, and the rest says what is missing', async ({
  app,
  site,
  signIn,
}) => {
  site.world.addFile('text/a.svg', '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="10"/>', 'image/svg+xml');
  await show(
    app,
    site,
    signIn,
    `<img alt="Stored" src="${site.fileUrl('text/a.svg')}"><iframe src="${site.url}/page"></iframe>`,
  );
  const picture = app.getByAltText('Stored');
  const openAgain = async (): Promise<void> => {
    await app.locator('page-core-courses-course-preview').getByRole('button', { name: 'Back' }).click();
    await expect(app.getByPlaceholder('Search')).toBeVisible();
    await app.getByText('Arabic for beginners').first().click();
  };

  await expect(async () => {
    await openAgain();
    await expect(picture).toHaveAttribute('src', /\/stored\//, { timeout: 1000 });
  }).toPass();
  await app.context().setOffline(true);
  await openAgain();
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(30);
  await expect(app.getByText("It shows as soon as you're online.")).toBeVisible();
  await app.context().setOffline(false);
  await expect(app.frameLocator('core-format-text iframe').getByText('There is no such page.')).toBeVisible();
});

test.describe('on a dark page', () => {
  test.use({ colorScheme: 'dark' });

  test('the colours of authors leave their words readable, and a tooltip opens with the keyboard', async ({
    app,
    site,
    signIn,
  }) => {
    await show(
      app,
      site,
      signIn,
      `<p><b style="color: black">Ink</b> <b style="background: yellow">Marker</b>
       <b data-toggle="tooltip" title="From Greek">Word</b></p>`,
    );
    const lightness = (text: string): Promise<number> =>
      app.getByText(text, { exact: true }).evaluate((element) => {
        const canvas = document.createElement('canvas').getContext('2d')!;
        canvas.fillStyle = getComputedStyle(element).color;
        canvas.fillRect(0, 0, 1, 1);

        return canvas.getImageData(0, 0, 1, 1).data[1];
      });
    expect(await lightness('Ink')).toBeGreaterThan(180);
    expect(await lightness('Marker')).toBeLessThan(60);

    await app.getByRole('button', { name: 'Word' }).press('Enter');
    await expect(app.getByText('From Greek')).toBeVisible();
  });
});

test.describe('on a phone', () => {
  test.use({ hasTouch: true, isMobile: true });

  test('a word can be selected', async ({ app, site, signIn }) => {
    await show(app, site, signIn, '<p>Mitochondria</p>');
    await app.getByText('Mitochondria').dblclick({ position: { x: 5, y: 5 } });
    expect(await app.evaluate(() => `${getSelection()}`)).toBe('Mitochondria');
  });
});
