import { expect, test } from '../../../testing/e2e';

test('the more page shows what the site adds to it, inside the application or beside it', async ({
  app,
  signIn,
  context,
}) => {
  await signIn();
  await app.getByRole('tab', { name: 'More' }).click();
  await expect(app.getByText('Mittagessen')).toHaveCount(0);

  await app.getByText('Opening hours').click();
  const frame = app.locator('page-core-viewer-iframe iframe');
  await expect(frame.contentFrame().getByText('Library: Monday to Friday')).toBeVisible();
  expect((await frame.boundingBox())!.height).toBeGreaterThan(app.viewportSize()!.height * 0.8);
  await app.goBack();

  const [popup] = await Promise.all([context.waitForEvent('page'), app.getByText('Lunch', { exact: true }).click()]);
  await expect(popup.getByText('lentil soup')).toBeVisible();
});

test('an application that stays open notices what the site has switched off, and leaves alone what is being written', async ({
  app,
  site,
  signIn,
  openFromMenu,
}) => {
  await app.clock.install();
  await signIn();
  await openFromMenu('Calendar');
  await app.getByRole('button', { name: 'New event' }).click();
  const name = app.getByLabel('Name', { exact: true });
  await name.pressSequentially('Rehearsal');
  const notifications = app.getByRole('tab', { name: /Notifications/ });
  await expect(notifications).toBeVisible();
  site['missingFunctions'].add('core_notifications_get_notifications');
  await app.clock.fastForward('02:00:00');
  await expect(notifications).toBeHidden();
  // Even where it is being written.
  site['missingFunctions'].add('core_calendar_get_month');
  site.calls.length = 0;
  await expect(async () => {
    await app.clock.fastForward('02:00:00');
    await expect.poll(() => site.calls, { timeout: 1000 }).toContain('core_site_get_info');
  }).toPass();
  await expect(name).toBeFocused();
  await name.pressSequentially(' at six');
  await expect(name).toHaveValue('Rehearsal at six');
});
