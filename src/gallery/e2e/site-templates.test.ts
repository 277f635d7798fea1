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

for (const name of ['Unclosed template', 'Unreadable script', 'Failing script']) {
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
  const shown = app.locator('core-compile-html');

  await expect(shown.locator('p')).toHaveText(
    `{{ constructor.constructor('document.title = "taken"')() }} {year} :-} @if (true) { you@example.org }`,
  );
  await expect(shown.locator('p')).toHaveAttribute('title', '{{ 1 + 1 }}');
  await expect(shown.getByText('{{ 3 + 4 }}')).toBeVisible();
  await expect(shown.getByText('Two words')).toBeVisible();
  await expect(shown.getByRole('link', { name: 'Link' })).toBeVisible();
  await expect(shown.getByRole('cell')).toHaveText('0');
  await shown.getByRole('button', { name: 'Press' }).click();
  await expect(shown.getByRole('cell')).toHaveText('0');
  await expect(app).not.toHaveTitle('taken');
  await expect(shown.locator('ion-modal')).toHaveCount(0);
});

test('the page runs nothing but its files', async ({ app, signIn }) => {
  await signIn();
  const ran = await app.evaluate(async () => {
    const attempts = window as unknown as Record<string, boolean>;
    document.body.insertAdjacentHTML('beforeend', '<img src="data:," onerror="handler = true">');
    document.body.append(Object.assign(document.createElement('script'), { text: 'inline = true' }));
    await new Promise((resolve) => setTimeout(resolve, 200));
    // Only now, since what a test runs by itself may do more.
    try {
      attempts['made'] = new Function('return true')();
    } catch {}

    return ['handler', 'inline', 'made'].filter((name) => attempts[name]);
  });

  expect(ran).toEqual([]);
});
