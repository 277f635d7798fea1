import { expect, galleryTest as test } from '../../testing/e2e';

test('a template follows its data, and answers its host', async ({ app, open }) => {
  await open('Templates of sites');
  await app.getByRole('button', { name: 'Counter' }).click();

  await expect(app.getByText('Count 0, user 2')).toBeVisible();
  await app.getByRole('button', { name: 'Count', exact: true }).click();
  await expect(app.getByText('Count 1, user 2')).toBeVisible();
  await app.getByRole('button', { name: 'Ask', exact: true }).click();
  await expect(app.getByText('Told:')).toHaveText('Told: begins, created, ends, 0.5');

  await app.getByRole('button', { name: 'Ask wrongly' }).click();
  await expect(app.getByText('Told:')).toHaveText('Told: begins, created, ends, 0.5, , failed');
  await expect(app.getByText('This part could not be shown.')).toBeVisible();
  await expect(app.getByText('Count 1')).toHaveCount(0);
});

for (const name of ['Unclosed template', 'Unreadable script', 'Failing script', 'Failing binding']) {
  test(`the screen goes on without a template that is wrong: ${name}`, async ({ app, open }) => {
    await open('Templates of sites');
    await app.getByRole('button', { name }).click();

    await expect(app.getByText('This part could not be shown.')).toBeVisible();
    await expect(app.getByText('Told:')).toHaveText(/^Told: begins, (ends, failed|failed, ends)$/);
    await app.getByRole('button', { name: 'Counter' }).click();
    await expect(app.getByText('Count 0, user 2')).toBeVisible();
    await expect(app.getByText('This part could not be shown.')).toHaveCount(0);
  });
}

test('a template that fails after a while goes, and its host hears of it', async ({ app, open }) => {
  await open('Templates of sites');
  await app.getByRole('button', { name: 'Failing later' }).click();
  const count = app.getByRole('button', { name: 'Count', exact: true });

  await count.click();
  await expect(count).toBeVisible();
  await count.click();
  await expect(count).toHaveCount(0);
  await expect(app.getByText('Told:')).toHaveText('Told: begins, created, ends, failed');
});

test('what people have written into a template is only shown', async ({ app, open }) => {
  await open('Templates of sites');
  await app.getByRole('button', { name: 'Written' }).click();
  const shown = app.locator('core-written');

  await expect(shown.locator('p')).toHaveText(
    `{{ constructor.constructor('document.title = "taken"')() }} {year} :-} @if (true) { you@example.org }`,
  );
  await expect(shown.locator('p')).toHaveAttribute('title', '{{ 1 + 1 }}');
  await expect(shown.getByText('{{ 3 + 4 }}')).toBeVisible();
  await expect(shown.getByText('Two words')).toBeVisible();
  await expect(shown.getByRole('link', { name: 'Link' })).toBeVisible();
  await expect(shown.getByRole('cell')).toHaveText('0');
  await shown.getByRole('button', { name: 'Press' }).dispatchEvent('click');
  await expect(shown.getByRole('cell')).toHaveText('0');
  await app.getByRole('button', { name: 'Ask', exact: true }).click({ trial: true });
  await expect(app).not.toHaveTitle('taken');
  await expect(shown.locator('ion-modal')).toHaveCount(0);
});

test('teachers name their fields as they like, use them in links and pictures, and lay nothing over the screen', async ({
  app,
  open,
}) => {
  await open('Templates of sites');
  await app.getByRole('button', { name: 'Entries' }).click();
  const shown = app.locator('core-written');
  const row = shown.getByRole('row').first();

  await expect(shown.getByRole('table')).toHaveCount(1);
  await expect(shown.getByRole('row')).toHaveCount(2);
  await expect(row.locator('i')).toHaveText([
    'mina@example.org',
    '"12" & more',
    '{{ 1 + 1 }}',
    '<b>5</b>',
    'mina@example.org',
  ]);
  await expect(row.getByRole('link', { name: 'Read' })).toHaveAttribute('href', 'https://learn.example.org/');
  await expect(row.getByRole('link', { name: 'Read' })).toHaveAttribute('title', 'To {mina@example.org}');
  await expect(row.getByRole('link', { name: 'mina' })).toHaveAttribute('href', 'https://learn.example.org/');
  // Pictures load when they come into view.
  await row.getByRole('cell').nth(5).scrollIntoViewIfNeeded();
  await expect(row.getByRole('img', { name: 'mina@example.org' })).toBeVisible();
  await expect(shown.locator('[href^="javascript"]')).toHaveCount(0);
  // A wide table scrolls by itself.
  expect(await app.evaluate(() => document.scrollingElement!.scrollWidth <= innerWidth)).toBe(true);

  await app.getByRole('button', { name: "Add the site's styles" }).click();
  await expect(row.getByRole('cell').first()).toHaveCSS('color', 'rgb(1, 2, 3)');
  await app.getByRole('button', { name: 'Counter' }).click();
  await expect(app.getByText('Count 0, user 2')).toBeVisible();
  await expect(app).not.toHaveTitle(/taken|1/);
});
