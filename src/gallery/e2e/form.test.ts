import type { Page } from '@playwright/test';

import { expectKept, findService } from '../../testing/application';
import { expect, galleryTest as test } from '../../testing/e2e';

async function choose(app: Page, name: string, content: string, mimeType = 'text/plain'): Promise<void> {
  const chooser = app.waitForEvent('filechooser');
  await app.getByRole('button', { name: 'Add file' }).click();
  await (await chooser).setFiles({ name, mimeType, buffer: Buffer.from(content) });
}

const editor = (app: Page) => app.getByRole('textbox', { name: 'Your answer' });

test('what was typed and chosen survives a reload, and is gone once it has been sent', async ({ app, open, site }) => {
  await open('Form');
  await app.getByRole('button', { name: 'Send' }).click();
  await expect(app.getByText('Write something first.')).toBeVisible();
  await expect(editor(app)).toBeFocused();
  await app.keyboard.type('Water follows salt');
  await expect(app.getByText('Write something first.')).toHaveCount(0);
  await choose(app, 'notes.txt', 'My notes');
  await expect(app.getByRole('heading', { name: 'notes.txt' })).toBeVisible();

  // The application is gone in the middle of the work, without a word.
  await expectKept(app);
  await app.reload();
  await app.getByRole('button', { name: 'Form', exact: true }).click();
  await expect(editor(app)).toHaveText('Water follows salt');
  await expect(app.getByRole('heading', { name: 'notes.txt' })).toBeVisible();

  // Nobody has to take what comes back.
  await app.getByRole('button', { name: 'Undo' }).click();
  await expect(editor(app)).toHaveText('');
  await app.getByRole('button', { name: 'Bring it back' }).click();

  await app.context().setOffline(true);
  await app.getByRole('button', { name: 'Send' }).click();
  await app.getByRole('button', { name: 'OK' }).click();
  await expect(editor(app)).toHaveText('Water follows salt');
  await app.context().setOffline(false);

  await app.getByRole('button', { name: 'Send' }).click();
  const sent = JSON.parse((await app.locator('output').textContent())!);
  expect(sent.answer).toBe('<p>Water follows salt</p>');
  expect(site.drafts.list(site.world.getUser('mina')!, sent.itemid).map(({ content }) => String(content))).toEqual([
    'My notes',
  ]);
  await expect(editor(app)).toHaveText('');
  const sites = await findService(app, 'getSiteDb');
  await expect
    .poll(() => sites.evaluate(async (service) => (await service.getSiteDb()).countRecords('form_drafts')))
    .toBe(0);
});

test('on a full device the user hears that nothing can be kept, and loses nothing by a slip', async ({ app, open }) => {
  await open('Form');
  const devtools = await app.context().newCDPSession(app);
  await devtools.send('Storage.overrideQuotaForOrigin', { origin: new URL(app.url()).origin, quotaSize: 1000 });

  await editor(app).fill('Water follows salt. '.repeat(10000));
  await choose(app, 'notes.txt', 'x'.repeat(100000));
  await expect(app.getByRole('alertdialog').getByText('There is no space left on this device.')).toBeVisible();
  await app.getByRole('button', { name: 'OK' }).click();

  const question = app.waitForEvent('dialog');
  await app.evaluate(() => void setTimeout(() => location.reload()));
  expect((await question).type()).toBe('beforeunload');
  await (await question).dismiss();
  await expect(editor(app)).toContainText('Water follows salt.');
});

test('whoever is signed out in the middle of the work finds it again', async ({ app, open, site }) => {
  await open('Form');
  await editor(app).fill('Water follows salt');
  await choose(app, 'notes.txt', 'My notes');
  await expect(app.getByRole('heading', { name: 'notes.txt' })).toBeVisible();

  const message = 'Your account is suspended.';
  site.faults.set('core_files_create_draft_area', { kind: 'error', errorcode: 'usersuspended', message });
  await app.getByRole('button', { name: 'Send' }).click();
  await expect(app.getByRole('alertdialog')).toHaveText(/^Error\s*Your account is suspended.\s*OK$/);
  await app.getByRole('button', { name: 'OK' }).click();
  site.faults.clear();

  await app.getByRole('heading', { name: 'Mina Sato' }).click();
  await app.getByPlaceholder('Password').fill('practice');
  await app.getByRole('button', { name: 'Log in' }).click();
  await app.getByRole('button', { name: 'Form', exact: true }).click();
  await expect(editor(app)).toHaveText('Water follows salt');
  await expect(app.getByRole('heading', { name: 'notes.txt' })).toBeVisible();
});

test('a text in the editor stays in its place, and its links open beside the application', async ({ app, open }) => {
  await app.context().route('https://example.org/**', (route) => route.fulfill({ body: 'On the web' }));
  await open('Form');
  const question = app.getByRole('textbox', { name: 'Question' });

  await expect(question.getByText('Film')).toBeVisible();
  await expect(question.locator('iframe')).toHaveCount(0);
  // What lies over everything else would take these taps.
  await app.getByRole('button', { name: 'Back' }).click({ trial: true });
  await app.getByRole('button', { name: 'Send' }).click({ trial: true });

  for (const name of ['osmosis', 'Trap']) {
    const opened = app.waitForEvent('popup');
    await question.getByRole('link', { name }).dispatchEvent('click');
    await expect((await opened).getByText('On the web')).toBeVisible();
    await (await opened).close();
  }
  await question.getByRole('button', { name: 'Done' }).dispatchEvent('click');
  await expect(app.getByText('Write something first.')).toHaveCount(0);

  await editor(app).click();
  await app.getByRole('button', { name: 'HTML source' }).click();
  const source = '<p>a</p><iframe src="https://example.org/film"></iframe><button>Done</button>';
  await editor(app).fill(source);
  await app.getByRole('button', { name: 'HTML source' }).click();
  await expect(editor(app).getByText('example.org')).toBeVisible();
  await editor(app).getByRole('button', { name: 'Done' }).dispatchEvent('click');
  await expect(app.getByText('Add a file.')).toHaveCount(0);
  await app.getByRole('button', { name: 'HTML source' }).click();
  await expect(editor(app)).toHaveValue(source);
});
