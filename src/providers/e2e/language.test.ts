import { expect, test } from '../../testing/e2e';

test.use({ locale: 'ar-EG', timezoneId: 'Asia/Tokyo' });

test('the application speaks the language of the device, from its side of the screen, and keeps to its clock', async ({
  app,
  site,
  openNew,
}) => {
  await openNew();
  await app.getByRole('button', { name: 'إضافة موقع', exact: true }).click();
  await app.getByPlaceholder('عنوان الموقع').fill(site.url);
  await app.getByRole('button', { name: 'اتصال' }).click();
  await app.getByPlaceholder('اسم المستخدم').fill('mina');
  await app.getByPlaceholder('كلمة المرور').fill('practice');
  await app.getByRole('button', { name: 'تسجيل الدخول' }).click();

  const tomorrow = new Date((site.world.now + 86400) * 1000);
  const write = (options: Intl.DateTimeFormatOptions): string =>
    new Intl.DateTimeFormat('ar-EG-u-nu-latn', { ...options, hourCycle: 'h23', timeZone: 'Asia/Tokyo' }).format(
      tomorrow,
    );
  await expect(app.getByText(write({ weekday: 'long', day: 'numeric', month: 'long' }))).toBeVisible();
  await expect(app.getByText(write({ hour: '2-digit', minute: '2-digit' }), { exact: true }).first()).toBeVisible();

  const [home, more] = await Promise.all(
    ['لوحتي', 'المزيد'].map((name) => app.getByRole('tab', { name }).first().boundingBox()),
  );
  expect(home!.x).toBeGreaterThan(more!.x);
});
