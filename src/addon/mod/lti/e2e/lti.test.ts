/*
 * Follows a tool launch in the browser, from the tap through the site's address to the greeting of
 * the tool.
 */
import { expect, test } from '../../../../testing/e2e';

test('a tool opens once for each tap, and offline the screen says why it does not', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse('A shelf for everything');
  await app.getByRole('button', { name: 'Star chart', exact: true }).click();
  const button = app.getByRole('button', { name: 'Open the tool' });

  // The wait starts before the click, or the event of a window that opens quickly could be missed.
  const opened = context.waitForEvent('page');
  await button.dblclick();
  const tool = await opened;
  await expect(tool.getByRole('heading', { name: 'Welcome, Mina Sato' })).toBeVisible();
  expect(site.calls.filter((name) => name === 'mod_lti_launch')).toHaveLength(1);
  // Reloading posts the same form again, so the tool meets a nonce that it has already stored.
  await tool.reload();
  await expect(tool.getByText('This launch was used before.')).toBeVisible();
  await tool.close();

  await context.setOffline(true);
  await button.click();
  await expect(app.getByRole('alertdialog').getByText('You need a connection to open it')).toBeVisible();
});
