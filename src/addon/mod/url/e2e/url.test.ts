import { expect, test } from '../../../../testing/e2e';

test('a picture of the site is shown that only its users may see', async ({ app, site, openCourse }) => {
  for (const file of site.world.files.values()) {
    file.isPublic = false;
  }
  await openCourse('A shelf for everything');
  await app.getByText('Gulls').click();
  const picture = app.getByRole('img', { name: 'Gulls' });
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);
});
