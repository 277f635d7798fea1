import type { Page } from '@playwright/test';

import { expect, test } from '../../../testing/e2e';

/** Puts a text into the clipboard's place, as another program would have written it. */
async function paste(app: Page, html: string): Promise<void> {
  await app.evaluate((text) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/html', text);
    document.activeElement!.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    );
  }, html);
}

test('a new user writes about herself with headings, lists and a pasted text', async ({ app, site, openNew }) => {
  await openNew();
  await app.getByRole('button', { name: 'Add site', exact: true }).click();
  await app.getByPlaceholder('Site address').fill(site.url);
  await app.getByRole('button', { name: 'Connect' }).click();
  await app.getByRole('button', { name: 'Create an account' }).click();
  await app.getByLabel('How old are you?').fill('18');
  await app.getByLabel('Which country').selectOption('SE');
  await app.getByRole('button', { name: 'Go on' }).click();

  const page = app.locator('page-core-login-email-signup');
  const editor = page.getByRole('textbox', { name: 'About you' });
  const button = (name: string) => page.getByRole('toolbar', { name: 'Formatting' }).getByRole('button', { name });

  await editor.click();
  await paste(app, '<h2>A title</h2><p>A text</p>');
  await app.keyboard.press('ControlOrMeta+a');
  const start = Date.now();
  await paste(app, '<p>A <b>long</b> text</p>'.repeat(900));
  expect(Date.now() - start, 'the page stands still').toBeLessThan(10000);
  await expect(editor.getByRole('paragraph')).toHaveCount(900);
  await expect(editor.getByRole('heading')).toHaveCount(0);
  await app.keyboard.press('ControlOrMeta+a');
  await paste(app, '<p>They <code>divide</code> often</p>');
  await editor.getByText('divide').dblclick();
  await app.keyboard.press('Backspace');
  await app.keyboard.type('grow');
  await expect(editor).toHaveText('They grow often');
  await app.keyboard.press('End');
  await paste(app, '<p>, from <math><mi>two</mi></math> to <math><mi>n</mi></math></p>');
  // Phones write word by word, and find the cursor by the letters before it.
  const keyboard = await app.context().newCDPSession(app);
  await keyboard.send('Input.insertText', { text: ',' });
  for (const text of [' they', ' say']) {
    await keyboard.send('Input.imeSetComposition', { text, selectionStart: 2, selectionEnd: 2 });
    await keyboard.send('Input.insertText', { text });
  }
  await button('Bulleted list').click();
  await expect(editor.getByRole('listitem')).toHaveText('They grow often, from two to n, they say');
  await expect(editor.locator('math')).toHaveText(['two', 'n']);
  await button('Bulleted list').click();
  await app.keyboard.press('ControlOrMeta+a');
  await app.keyboard.press('Backspace');
  await app.keyboard.press('Backspace');
  await app.keyboard.type('I like ');
  await button('Bold').click();
  await app.keyboard.type('cells');
  await expect(button('Bold')).toHaveAttribute('aria-pressed', 'true');
  await app.keyboard.press('Enter');
  await app.keyboard.type('mostly ');
  await button('Bulleted list').click();
  await paste(
    app,
    '<p class="MsoNormal"><span style="font-weight:bold">small</span> ones<o:p></o:p><script>steal()</script></p>',
  );

  // Neither another way to write nor a turned phone loses anything.
  await button('HTML source').click();
  const source = page.getByRole('textbox', { name: 'About you' });
  await expect(source).toHaveValue(/^<p>I like <strong>cells<\/strong><\/p><ul><li>.*small.*<\/ul>$/);
  await app.setViewportSize({ width: 844, height: 390 });
  await expect(source).toHaveValue(/cells.*small/);
  await button('HTML source').click();
  await expect(editor.getByRole('listitem')).toHaveText('mostly small ones');

  await page.getByLabel('User name').fill('nova');
  await page.getByRole('textbox', { name: 'Password' }).fill('practice1');
  await app.getByLabel('E-mail address', { exact: false }).first().fill('nova@example.org');
  await app.getByLabel('E-mail address (again)').fill('nova@example.org');
  await app.getByLabel('First name').fill('Nova');
  await app.getByLabel('Last name').fill('Lima');
  await app.getByLabel('Student number').fill('1234');
  await app.getByLabel('I agree').check();
  await app.getByRole('button', { name: 'Create my account' }).click();
  await expect(app.getByText('nova@example.org')).toBeVisible();

  const sent = JSON.stringify(site.world.getUser('nova'));
  expect(sent).toContain('<p>I like <strong>cells</strong></p>');
  expect(sent).not.toMatch(/style|class|script/);
});
