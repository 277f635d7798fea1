import { expect, galleryTest as test } from '../../testing/e2e';

test('clocks say once that they have ended', async ({ app, open }) => {
  await open('Clocks');

  await expect(app.getByText('Time is up')).toBeVisible();
  await expect(app.getByText('Finished 1 times')).toBeVisible();
  await expect(app.getByRole('timer').first()).toContainText('Time left:1:0');

  const chrono = app.locator('core-chrono');
  const run = app.getByRole('button', { name: 'Run or hold' });
  await run.click();
  await expect(chrono).toContainText('1');
  await run.click();
  const held = await chrono.textContent();
  await run.click();
  await expect(app.getByText('Ended 1 times')).toBeVisible();
  expect(held).not.toBe(await chrono.textContent());
  await expect(chrono).toContainText('0:03');
  await app.getByRole('button', { name: 'Back to zero' }).click();
  await expect(chrono).toContainText('0:00');
});

test('a chart says in words what it shows, and follows its numbers', async ({ app, open }) => {
  await open('States');
  const chart = app.getByRole('img', { name: 'Osmosis: 12, Diffusion: 7, Active transport: 3' }).first();
  await expect(chart).toBeVisible();
  await expect(app.locator('core-chart').first().locator('ion-item')).toHaveText([
    'Osmosis',
    'Diffusion',
    'Active transport',
  ]);
  await app.getByRole('button', { name: 'Other numbers' }).click();
  await expect(app.getByRole('img', { name: 'Osmosis: 1, Diffusion: 1, Active transport: 8' }).first()).toBeVisible();

  await expect(app.getByText('Reading the course')).toBeVisible();
  await app.getByRole('button', { name: 'Switch loading' }).click();
  await expect(app.getByText('The course is here')).toBeVisible();
  await expect(app.getByText('Reading the course')).toHaveCount(0);

  const password = app.getByRole('textbox', { name: 'Password' });
  await password.fill('secret');
  await app.getByRole('button', { name: 'Show password' }).click();
  await expect(password).toBeFocused();
  await expect(password).toHaveAttribute('type', 'text');
});

test('a part that a feature supplies later gets its values and tells what happens in it', async ({ app, open }) => {
  await open('Supplied parts');

  await expect(app.getByText('Nobody supplies this part')).toBeVisible();
  await expect(app.getByText('made began, made now')).toBeVisible();
  await expect(app.getByText('plain began, plain now')).toBeVisible();
  await app.getByRole('button', { name: 'Supply it' }).click();
  await expect(app.getByText('one began, one now')).toBeVisible();
  await expect(app.getByText('Nobody supplies this part')).toHaveCount(0);
  await app.getByRole('button', { name: 'Change it' }).click();
  await expect(app.getByText('one began, two now')).toBeVisible();
  await app.getByRole('button', { name: 'Choose two' }).click();
  await expect(app.getByText('Chosen: two')).toBeVisible();
});
