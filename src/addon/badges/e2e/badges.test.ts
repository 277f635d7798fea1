/*
 * Drives the app in a browser against a practice site and looks at badges in three situations:
 * offline, in a very long list, and opened by a link while some of the site's functions fail. The
 * failures come from `site.faults`, which is set by the name of a function, or for `file` and `*`.
 * Each test signs in on its own and takes people and badges from the site's content.
 */
import { expectAccessible } from '../../../testing/accessibility';
import { expect, test } from '../../../testing/e2e';

test('badges are there offline, with their pictures', async ({ app, context, site, signIn }) => {
  // Starts from the More tab, so the same steps work after signing in and again after the reload.
  const openBadges = async (): Promise<void> => {
    await app.getByRole('tab', { name: 'More', exact: true }).click();
    await app.locator('page-core-mainmenu-more').getByText('Mina Sato').click();
    await app.locator('page-core-user-profile').getByRole('button', { name: 'Badges' }).click();
  };
  const list = app.locator('page-addon-badges-user-badges');
  const badge = app.locator('page-addon-badges-issued-badge');

  await signIn();
  await openBadges();
  await expect(list.getByRole('heading', { name: 'First aid at school' })).toBeVisible();
  // The count also fails when the label stands on a badge that is still valid.
  await expect(list.getByText('Expired')).toHaveCount(1);
  await expectAccessible(app, 'Badges');

  await list.getByRole('button', { name: /Hundred drops/ }).click();
  // The tags have to be seen as text. If they were rendered as markup, they would vanish and
  // nothing would match.
  await expect(badge.getByText('<b>pond water</b>')).toBeVisible();
  await expect(badge.getByRole('link', { name: 'hello@museum.example' })).toHaveAttribute(
    'href',
    'mailto:hello@museum.example',
  );
  await expectAccessible(app, 'Badge');

  // The copy of the picture is stored by now.
  await expect
    .poll(async () => {
      // Each attempt leaves the badge and opens it again, so that the picture is built anew and
      // can take up the stored copy. The poll ends once its address no longer contains that of the
      // site.
      await badge.getByRole('button', { name: 'Back' }).click();
      await list.getByRole('button', { name: /Hundred drops/ }).click();

      // It gets its address a moment after it is there.
      return badge
        .getByRole('img', { name: /Hundred drops/ })
        .and(app.locator('[src]'))
        .getAttribute('src');
    })
    .not.toContain(site.url);
  // Both the site's answers and the browser's network are cut before the reload, so what shows
  // afterwards has to come from what was kept on the device.
  site.faults.set('*', { kind: 'drop' });
  site.faults.set('file', { kind: 'drop' });
  await context.setOffline(true);
  await app.reload();
  await openBadges();
  await list.getByRole('button', { name: /Hundred drops/ }).click();
  await expect(badge.getByText('We have hung ten of the drawings')).toBeVisible();
  // An `img` element can be there without a picture. Its natural width stays 0 until one has been
  // loaded and decoded.
  await expect
    .poll(() => badge.getByRole('img', { name: /Hundred drops/ }).evaluate((img: HTMLImageElement) => img.naturalWidth))
    .toBeGreaterThan(0);
});

test('of a thousand badges only those near the screen are built', async ({ app, site, signIn }) => {
  await signIn('vera');
  site.calls.length = 0;
  await app.getByRole('tab', { name: 'More', exact: true }).click();
  await app.locator('page-core-mainmenu-more').getByText('Vera Lindqvist').click();
  await app.locator('page-core-user-profile').getByRole('button', { name: 'Badges' }).click();
  const rows = app.locator('page-addon-badges-user-badges ion-item');
  await expect(rows.first()).toContainText('1 days in a row');
  // `count` doesn't wait, and 0 would pass too. The check of the first row above makes sure that
  // the list is there.
  expect(await rows.count()).toBeLessThan(100);
});

test('a badge shows without its recipient and its course, and a failure is not "no badges"', async ({
  app,
  site,
  signIn,
}) => {
  // The site's link is encoded as a whole, so that its own `?` and `&` stay inside the `url`
  // parameter of the outer address.
  const open = (query: string) =>
    app.evaluate(
      (url) => window.handleOpenURL!(`calvenor://open?url=${encodeURIComponent(url)}`),
      `${site.url}/badges?${query}`,
    );
  const mina = site.world.getUser('mina')!.id;
  // Asked for before the faults are set, because the same function is dropped further down and the
  // second link needs a real hash.
  const { badges } = await site.callAs('mina', 'core_badges_get_user_badges', { userid: mina, courseid: 0 });
  await signIn();

  site.faults.set('core_badges_get_user_badges', { kind: 'drop' });
  await open(`userid=${mina}`);
  const list = app.locator('page-addon-badges-user-badges');
  await expect(list.getByRole('alert')).toBeVisible();
  await expect(list.getByText('There are no badges')).toHaveCount(0);
  // The badge itself has to load in the second half, where other functions fail instead.
  site.faults.clear();

  site.faults.set('core_user_get_profile', { kind: 'drop' });
  site.faults.set('core_courses_get_courses', { kind: 'drop' });
  await open(`userid=${mina}&hash=${badges[0].uniquehash}`);
  const badge = app.locator('page-addon-badges-issued-badge');
  await expect(badge.getByText('We have hung ten of the drawings')).toBeVisible();
});
