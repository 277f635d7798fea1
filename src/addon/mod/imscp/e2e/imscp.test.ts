/*
 * Browser tests of the package activity, run on the practice course. The first walks through Knots
 * with the Next button, the table of contents and a link inside a page, and checks that the page
 * and the selected item agree. The second adds two items to the site's data, one on the web and
 * one whose page doesn't exist, and chooses each from the list.
 */
import { expect, test } from '../../../../testing/e2e';

test('arrows, list and links in the pages always speak of the same item, and one press on back leaves them', async ({
  app,
  openCourse,
}) => {
  await openCourse('A shelf for everything');
  await app.getByRole('button', { name: 'Knots', exact: true }).click();
  // The page lies two frames deep: the frame of the component holds another one.
  const page = app.frameLocator('core-iframe iframe').frameLocator('iframe');
  const expectPage = (name: string): Promise<void> => expect(page.getByRole('heading', { name })).toBeVisible();
  const next = app.getByRole('button', { name: 'Next' });
  // Leaves the table of contents open, so that the next step can choose from it at once.
  const expectSelected = async (name: string): Promise<void> => {
    await app.getByRole('button', { name: 'Table of contents' }).click();
    await expect(app.locator('.core-nav-item-selected')).toHaveText(name);
  };

  await expectPage('What a knot is');
  await next.click();
  await expectPage('Safety first');
  // A heading stands between these two items. It has no page, so one press steps over it.
  await next.click();
  await expectPage('The bowline');
  // The same page stands in the list twice.
  await next.click();
  await expectPage('Safety first');
  await next.click();
  await expectPage('عقدة');
  // Nothing follows the last item, and the button is then gone, not merely disabled.
  await expect(next).toHaveCount(0);

  await expectSelected('عقدة');
  await app.getByRole('button', { name: 'What a knot is' }).last().click();
  await expectPage('What a knot is');
  await page.getByRole('link', { name: 'On to the bowline' }).click();
  await expectPage('The bowline');
  await expectSelected('The bowline');
  await app.getByRole('button', { name: 'What a knot is' }).last().click();
  await expectPage('What a knot is');

  await app.goBack();
  await expect(app.getByRole('button', { name: 'Knots', exact: true })).toBeVisible();
});

test('an item on the web opens there, and one whose page is missing says so', async ({ app, openCourse, site }) => {
  const { items } = site.world.getModules('imscp').find(({ name }) => name === 'Knots')!.data;
  // Added before the course is opened, so that the package is read with them.
  items.push(
    { title: 'On the web', level: 0, href: `${site.url}/knots` },
    { title: 'Forgotten', level: 0, href: 'second/Forgotten.html' },
  );
  await openCourse('A shelf for everything');
  await app.getByRole('button', { name: 'Knots', exact: true }).click();
  const choose = async (name: string): Promise<void> => {
    await app.getByRole('button', { name: 'Table of contents' }).click();
    await app.getByRole('button', { name, exact: true }).last().click();
  };

  await choose('On the web');
  await expect(app.locator('core-iframe iframe')).toHaveAttribute('src', `${site.url}/knots`);
  await choose('Forgotten');
  await expect(app.getByText('This part of the package is missing.')).toBeVisible();
});
