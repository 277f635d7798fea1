/*
 * Drives the settings as a user would, in a browser. The first test changes language, text size
 * and colours and expects them to show at once and to survive a reload. The second checks the wide
 * layout without signing in.
 */
import { expectAccessible } from '../../../testing/accessibility';
import { expect, test } from '../../../testing/e2e';

test('language, text size and colours change at once and stay', async ({ app, signIn }) => {
  await signIn();
  // The calendar is opened before the language changes, so the later look at it shows that a page
  // already visited is translated too.
  await app.getByRole('tab', { name: 'Calendar' }).click();
  await expect(app.getByRole('columnheader', { name: 'Friday' })).toBeVisible();
  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByText('App settings').click();
  await app.getByText('General').click();

  // Going back closes the choices, not the page.
  await app.locator('ion-select').first().click();
  // Going back has to wait until the choices are open, or it would leave the page instead.
  await app.locator('ion-action-sheet').getByText('Deutsch').waitFor();
  await app.goBack();
  await expect(app.locator('ion-action-sheet')).toHaveCount(0);

  await app.getByRole('radio', { name: '140%' }).check({ force: true });
  // The language comes last, because the settings are found by their English names.
  for (const [setting, choice] of [
    ['Colours', 'Dark'],
    ['Language', 'العربية'],
  ]) {
    await app.locator('ion-select').filter({ hasText: setting }).click();
    await app.locator('ion-action-sheet').getByText(choice).click();
  }
  await expect(app.getByRole('radiogroup', { name: 'حجم النص' })).toBeVisible();
  await app.getByRole('tab', { name: 'التقويم' }).click();
  await expect(app.getByRole('columnheader', { name: 'الجمعة' })).toBeVisible();

  await app.reload();
  await expect(app.getByRole('tab', { name: 'المزيد' })).toBeVisible();
  await expect(app.locator('html')).toHaveClass(/dark/);
  // 140% of the usual 16px is 22.4px.
  await expect(app.locator('html')).toHaveCSS('font-size', '22.4px');
});

test.describe('on a wide screen', () => {
  test.use({ viewport: { width: 1280, height: 800 } });

  test('the general settings stand beside the list, also before signing in', async ({ app, openNew }) => {
    await openNew();
    await app.getByRole('button', { name: 'App settings' }).click();
    await expect(app.getByRole('navigation').getByText('General')).toBeVisible();
    await expect(app.getByRole('radiogroup', { name: 'Text size' })).toBeVisible();
    await expectAccessible(app, 'the general settings');
  });
});
