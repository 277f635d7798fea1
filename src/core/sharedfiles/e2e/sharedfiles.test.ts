/*
 * Follows shared files through the running application: they are posted by a form, first with no
 * account and then with one, pass through the choice of an account and end in its list. The second
 * half checks that an HTML file opens in a page of its own without its script having run, and that
 * a file can be deleted. The steps build on each other, so files of the first share are counted
 * again after the second.
 */
import type { Page } from '@playwright/test';

import { expectAccessible } from '../../../testing/accessibility';
import { expect, test } from '../../../testing/e2e';
import { signInByHand } from '../../../testing/sessions';

/** As the system does for what its user shares: it sends a form to the address that the application has named. */
async function share(app: Page, files: Record<string, string>): Promise<void> {
  await app.evaluate(async (contents) => {
    await navigator.serviceWorker.ready;
    const form = document.createElement('form');
    Object.assign(form, { action: 'share', method: 'POST', enctype: 'multipart/form-data' });
    const input = Object.assign(document.createElement('input'), { type: 'file', name: 'files', multiple: true });
    const transfer = new DataTransfer();
    // Keys of an object are unique, so a folder in front lets two files have one name:
    // 'a/Report.txt' is sent as 'Report.txt'.
    Object.entries(contents).forEach(([name, content]) =>
      transfer.items.add(new File([content], name.replace(/^.*\//, ''), { type: 'text/plain' })),
    );
    // A script can't fill a file input by paths, but it may assign the list of a DataTransfer.
    input.files = transfer.files;
    form.append(input);
    document.body.append(form);
    form.submit();
  }, files);
}

test('shared files wait for their account, keep their names, and reach nothing of the application', async ({
  app,
  context,
  site,
  openNew,
}) => {
  await openNew();
  await share(app, { 'Report.txt': 'first', 'a/Report.txt': 'second' });
  await expect(app.getByText('Add an account first')).toBeVisible();

  // The question stands over the menu for which this waits.
  const signedIn = signInByHand(app, site, 'mina');
  const choice = app.locator('page-core-shared-files-choose-site');
  await expect(choice.getByRole('listitem').filter({ hasText: 'Report.txt' })).toHaveCount(2);
  await expectAccessible(app, 'the choice of an account');
  await choice.getByText('Mina Sato').click();
  await expect(app.getByText('Kept for Mina Sato')).toBeVisible();
  await signedIn;

  const page =
    "<p id='found'>Nothing</p><script>found.textContent = [typeof opener, localStorage.length, 'ran']</script>";
  await share(app, { 'Page.html': page, 'Report.txt': 'third' });
  await choice.getByText('Mina Sato').click();
  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByText('App settings').click();
  await app.getByText('Shared files', { exact: true }).click();
  const list = app.locator('page-core-shared-files-list');
  // Matches the two names from the first share; a 'Report (2).txt' would not be counted.
  await expect(list.getByText(/^Report( \(1\))?\.txt$/)).toHaveCount(2);
  await expectAccessible(app, 'the shared files');

  // The wait starts before the tap, or the new page could open unnoticed.
  const opened = context.waitForEvent('page');
  await list.getByText('Page.html').click();
  // The script would have replaced this text if it had run.
  await expect((await opened).getByText('Nothing')).toBeVisible();
  await (await opened).close();

  await list.locator('core-local-file', { hasText: 'Page.html' }).getByRole('button', { name: 'Delete' }).click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(list.getByText('Page.html')).toBeHidden();
});
