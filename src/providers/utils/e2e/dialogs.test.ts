import type { Page } from '@playwright/test';
import type { PracticeSite } from '@site/server';

import { findService } from '../../../testing/application';
import { expect, test } from '../../../testing/e2e';

async function openCredentials(app: Page, site: PracticeSite): Promise<void> {
  // So slow that a dialog says that this goes on. Until there was one, the browser doesn't know what it is.
  site.faults.set('tool_mobile_get_public_config', { kind: 'late', ms: 500 });
  await app.getByRole('button', { name: 'Add site', exact: true }).click();
  await app.getByPlaceholder('Site address').fill(site.url);
  await app.getByRole('button', { name: 'Connect' }).click();
  await app.getByPlaceholder('User name').fill('mina');
  await app.getByPlaceholder('Password').fill('wrong');
}

test('going back closes a dialog and leaves the page alone, and so does the escape key', async ({
  app,
  site,
  openNew,
}) => {
  await openNew();
  await openCredentials(app, site);

  for (const close of [() => app.goBack(), () => app.keyboard.press('Escape')]) {
    await app.getByRole('button', { name: 'Log in' }).click();
    const dialog = app.getByRole('alertdialog', { name: 'Error' });
    await expect(dialog).toBeFocused();
    await close();
    await expect(dialog).toHaveCount(0);
    await expect(app.getByPlaceholder('User name')).toHaveValue('mina');
  }

  await app.getByRole('button', { name: 'Log in' }).click();
  await expect(app.getByRole('alertdialog', { name: 'Error' })).toBeFocused();
  await app.keyboard.press('Escape');
  // Not even a moment later is the way back that of the dialog.
  await app.goBack();
  await expect(app.getByPlaceholder('Site address')).toBeVisible();
});

test('while the site takes its time, neither a second tap nor going back gets through, and nobody has to stay', async ({
  app,
  site,
  openNew,
}) => {
  await openNew();
  await openCredentials(app, site);
  site.faults.set('core_auth_create_token', { kind: 'late', ms: 800 });

  await app.getByRole('button', { name: 'Log in' }).dblclick();
  await app.keyboard.press('Enter');
  await expect(app.getByRole('dialog').filter({ hasText: 'Loading' })).toBeVisible();
  await app.goBack();

  await expect(app.getByRole('alertdialog', { name: 'Error' })).toHaveCount(1);
  await app.getByRole('button', { name: 'OK' }).click();
  await expect(app.getByPlaceholder('User name')).toHaveValue('mina');
  expect(site.calls.filter((name) => name === 'core_auth_create_token')).toHaveLength(1);

  // On a busy device the dialog comes to rest later than anybody wants to wait.
  await app.evaluate(() => {
    const dialog = customElements.get('ion-loading')!.prototype as HTMLIonLoadingElement;
    const { present } = dialog;
    dialog.present = async function () {
      await present.call(this);
      await new Promise((resolve) => setTimeout(resolve, 4000));
    };
  });
  site.faults.set('core_auth_create_token', { kind: 'stall' });
  await app.getByRole('button', { name: 'Log in' }).click();
  await expect(app.getByRole('button', { name: "Don't wait" })).toBeFocused();
  await app.keyboard.press('Enter');
  await app.goBack();
  await expect(app.getByPlaceholder('Site address')).toBeVisible();
});

test('a wait that ends while its dialog is being made leaves nothing behind', async ({ app, site, openNew }) => {
  await openNew();
  await openCredentials(app, site);
  // As a slow device does.
  await app.evaluate(async () => {
    await customElements.whenDefined('ion-loading');
    const dialog = customElements.get('ion-loading')!.prototype as HTMLIonLoadingElement;
    const { componentOnReady } = dialog;
    dialog.componentOnReady = async function () {
      await new Promise((resolve) => setTimeout(resolve, 2000));

      return componentOnReady ? componentOnReady.call(this) : this;
    };
  });
  site.faults.set('core_auth_create_token', { kind: 'late', ms: 1000 });
  await app.getByRole('button', { name: 'Log in' }).click();
  await app.getByRole('button', { name: 'OK' }).click();
  // Longer than it takes until a wait offers a way out.
  await app.waitForTimeout(6000);
  await app.goBack();
  await expect(app.getByPlaceholder('Site address')).toBeVisible();
});

test('a question that comes while something is being sent can be answered', async ({ app, openNew }) => {
  await openNew();
  const dialogs = await findService(app, 'showModalLoading');
  await dialogs.evaluate((service) => void service.showModalLoading('core.sending', true));
  await expect(app.getByText('Sending')).toBeVisible();
  const answer = dialogs.evaluate((service) => service.showConfirm('Really?').then(() => 'yes'));
  await app.getByRole('button', { name: 'OK' }).click();
  expect(await answer).toBe('yes');
});
