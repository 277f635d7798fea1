import { expect, test } from '../../../../testing/e2e';

test('the last tap counts, however late the chapters come, and a failure leaves the reader where they were', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('A shelf for everything');
  await app.getByRole('button', { name: 'Birds of five hundred islands' }).click();
  const text = app.locator('.addon-mod_book-chapter');
  const choose = async (name: string): Promise<void> => {
    await app.getByRole('button', { name: 'Table of contents' }).click();
    // The list begins where the reader is.
    await expect(app.locator('page-addon-mod-book-toc [aria-current]')).toBeInViewport();
    await app.locator('page-addon-mod-book-toc').getByRole('button', { name, exact: true }).click();
    await expect(app.locator('page-addon-mod-book-toc')).toHaveCount(0);
  };
  await expect(text).toContainText('On island 1 ');

  const release = site.hold('mod_book_get_chapters');
  await choose('301 Island 301');
  await choose('120 Island 120');
  await expect(text).toContainText('On island 1 ');
  release();
  await expect(text).toContainText('On island 120 ');
  await app.getByRole('button', { name: 'Next' }).first().click();
  await expect(text).toContainText('On island 121 ');

  site.faults.set('mod_book_get_chapters', { kind: 'error', errorcode: 'busy', message: 'The library is closed.' });
  await choose('401 Island 401');
  await expect(app.getByText('The library is closed.')).toBeVisible();
  await app.getByRole('button', { name: 'OK' }).click();
  await expect(text).toContainText('On island 121 ');
  site.faults.clear();

  // The site has removed the next one since.
  await choose('122 Island 122');
  await expect(text).toContainText('On island 122 ');
  const { data } = site.world.getModules('book').find(({ name }) => name === 'Birds of five hundred islands')!;
  data.chapters = data.chapters.filter(({ number }: { number: string }) => number !== '123');
  await app.getByRole('button', { name: 'Next' }).first().click();
  await expect(text).toContainText('On island 124 ');
});
