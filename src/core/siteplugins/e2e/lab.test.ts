/*
 * Follows one booking through a lost answer, a start without a connection and a change of account.
 * The steps build on each other: the seat booked first is the one looked for offline, and the
 * styles seen offline must be gone at the end.
 */
import { expect, test } from '../../../testing/e2e';

test('learners book seats in the lab, offline they still see them, and nothing stays for the next account', async ({
  app,
  site,
  address,
  signIn,
  openFromMenu,
}) => {
  await signIn();
  await openFromMenu('Lab seats');
  await app.getByRole('button', { name: 'First look at cells' }).press('Enter');
  await expect(app.getByRole('button', { name: 'Seat 3 taken' })).toBeDisabled();
  // The look comes a little later.
  await expect(app.locator('.lab-seat').first()).toHaveCSS('border-radius', '12px');

  // The site books the seat, but its answer gets lost. The second try books no other one.
  site.faults.set('local_lab_book', { kind: 'lost' });
  await app.getByRole('button', { name: 'Seat 5 free' }).dblclick();
  await expect(app.getByRole('button', { name: 'Seat 5 Mina Sato' })).toBeVisible();
  const [session] = site.world.labSessions!;
  // Looks at what the site holds and not at the page, which could show seat 5 while a further seat
  // was booked too.
  expect([...session.bookings.keys()].sort()).toEqual([3, 4, 5]);

  // The application ends, and begins again without a connection.
  await app.goto('about:blank');
  site.faults.set('*', { kind: 'drop' });
  await app.goto(address);
  await openFromMenu('Lab seats');
  await app.getByRole('button', { name: 'First look at cells' }).click();
  await expect(app.getByText('Your seat: 5').last()).toBeVisible();
  await expect(app.locator('.lab-seat').first()).toHaveCSS('border-radius', '12px');
  site.faults.clear();

  await app.evaluate(() => ((window as any).isSameRun = true));
  await app.getByRole('tab', { name: 'More', exact: true }).click();
  await app.getByRole('button', { name: 'Switch account' }).click();
  // The mark lives on window, so it is undefined once the page has loaded anew. A call that fails
  // during the loading counts as true and is tried again.
  await expect.poll(() => app.evaluate(() => (window as any).isSameRun).catch(() => true)).toBeUndefined();
  await expect(app.getByRole('heading', { name: 'Mina Sato' })).toBeVisible();
  await expect(app.locator('[id^="siteplugin-"]')).toHaveCount(0);
});
