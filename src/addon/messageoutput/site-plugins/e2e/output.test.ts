/*
 * Walks from the app settings to the notification preferences and opens the entry for e-mails in
 * their menu, whose page must show the user's address within the translated sentence.
 */
import { expect, test } from '../../../../testing/e2e';

test('an output of the site has its own settings beside the preferences', async ({ app, signIn, openFromMenu }) => {
  await signIn();
  await openFromMenu('App settings');
  await app.locator('page-core-settings-list').getByText('Notifications').click();
  await app.locator('page-addon-notifications-settings').getByRole('button', { name: 'More options' }).click();
  await app.getByRole('menuitem', { name: 'E-mail address' }).click();
  await expect(app.getByText('E-mails go to mina@example.org.')).toBeVisible();
});
