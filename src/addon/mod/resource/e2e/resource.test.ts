/*
 * Runs the application in a browser against a practice site and checks how files are shown, kept
 * on the device and replaced. The tests enter the same course and find activities by the names
 * that the practice content gives them. Changes by a teacher are played by writing straight into
 * `site.world`, with a later time for the file. Since an earlier answer of the site may still
 * count for a while, checks for a new version are often repeated until they pass.
 */
import { expect, test } from '../../../../testing/e2e';

test('a page with all that belongs to it opens offline, and one press on back leaves it', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse('A shelf for everything');
  const course = app.locator('page-core-course-section');
  const name = 'Guide to the island';
  const row = course.locator('core-course-module', { has: app.getByRole('button', { name, exact: true }) });
  await course.locator('ion-header').getByRole('button', { name: 'More options' }).first().click();
  await app.getByText('Show download options').click();
  await row.getByRole('button', { name: 'Download' }).click();
  await expect(row.getByText('On this device')).toBeVisible();

  // The download has to be finished by now, which the text on the row has shown. From here on the
  // browser is offline and the site drops its answers as well, so that what appears can come only
  // from the device.
  await context.setOffline(true);
  site.faults.set('*', { kind: 'drop' });
  site.faults.set('file', { kind: 'drop' });
  await row.getByRole('button', { name, exact: true }).click();
  // The page stands in a frame within the frame of `core-iframe`, so both have to be passed.
  const guide = app.frameLocator('core-iframe iframe').frameLocator('iframe');
  await expect(guide.getByText('Pages of the first edition')).toBeVisible();
  await guide.getByRole('link', { name: 'north' }).click();
  await expect(guide.getByRole('heading', { name: 'The first north' })).toBeVisible();
  await guide.getByRole('link', { name: 'Back' }).click();
  await guide.getByRole('link', { name: 'شمالًا' }).click();
  await expect(guide.getByText('Pages of the first edition')).toBeVisible();

  // Three links have been followed inside the frame by now. A single step back must still lead to
  // the course, so those steps may not count as steps of the application.
  await app.goBack();
  await expect(row.getByText('On this device')).toBeVisible();
});

test('a page in a folder has what lies beside that folder, and the version that the teacher has put there last', async ({
  app,
  site,
  openCourse,
}) => {
  const name = 'Guide to the island';
  const { id } = site.world.getModules('resource').find((module) => module.name === name)!;
  const { module } = site.world.getModule(id)!;
  const north = module.files!.find((path) => path.includes('North'))!;
  const { files } = site.world;
  // Writes the file anew with 60 added to its time, because the time is what tells a new version
  // from an old one. The content may be a string or a buffer, hence the conversion before the
  // words are exchanged.
  const replace = (path: string, word: string, other: string): void => {
    const file = files.get(path)!;
    const content = Buffer.from(String(file.content).replaceAll(word, other));
    files.set(path, { ...file, content, timemodified: file.timemodified + 60 });
  };
  // The first one is the main one. The teacher wants it to open by itself.
  module.files = [north, ...module.files!.filter((path) => path !== north)];
  // A single page would now be left to a button. This one has five files, so it must still appear
  // in the frame.
  module.data.display = 'open';
  await openCourse('A shelf for everything');
  await app.getByRole('button', { name, exact: true }).click();
  const guide = app.frameLocator('core-iframe iframe').frameLocator('iframe');
  await expect(guide.getByText('Pages of the first edition')).toBeVisible();

  const script = module.files.find((path) => path.endsWith('count.js'))!;
  // Only the script changes, not the main page. The refresh has to notice a new version by a file
  // that merely belongs to the page.
  replace(script, 'first', 'second');
  const menu = app.locator('page-core-course-activity > ion-header').getByRole('button', { name: 'More options' });
  await menu.click();
  await app.getByRole('menuitem', { name: 'Refresh' }).click();
  // A look into the frame that is just being replaced fails at once.
  await expect(() => expect(guide.getByText('Pages of the second edition')).toBeVisible()).toPass();

  await menu.click();
  await app.getByRole('menuitem', { name: 'Download' }).click();
  // Waits until the menu is gone, so that the step back leaves the activity and doesn't meet an
  // open menu.
  await expect(app.getByRole('menuitem')).toHaveCount(0);
  await app.goBack();
  // The device holds the second edition now, and the site has the third.
  replace(script, 'second', 'third');
  // What the site has said a moment ago still counts.
  await expect(async () => {
    await app.getByRole('button', { name, exact: true }).click();
    // The text is matched without its edition, so that an old one is found too and the attempt
    // gets as far as the step back. The comparison comes after that step: an attempt that fails
    // there ends on the course page, where the next one can press the button again.
    await expect(guide.getByText('Pages of the')).toBeVisible();
    const text = await guide.getByText('Pages of the').innerText();
    await app.goBack();
    expect(text).toBe('Pages of the third edition');
  }).toPass();
});

test('a picture that was replaced under its name is the new one when it is opened, and after a refresh', async ({
  app,
  site,
  openCourse,
}) => {
  const path = [...site.world.files.keys()].find((name) => name.endsWith('lighthouse.svg'))!;
  const replace = (width: number): void => {
    const file = site.world.files.get(path)!;
    // Without the `g` flag only the first width is replaced, that of the `svg` element. It decides
    // the natural width of the picture, by which the test tells the versions apart.
    const content = Buffer.from(String(file.content).replace(/width="\d+"/, `width="${width}"`));
    site.world.files.set(path, { ...file, content, timemodified: file.timemodified + 60 });
  };
  const picture = app.getByRole('img', { name: 'lighthouse.svg' });
  const open = (): Promise<void> => app.getByRole('button', { name: 'Lighthouse', exact: true }).click();
  const widthOf = (): Promise<number> => picture.evaluate((image: HTMLImageElement) => image.naturalWidth);
  await openCourse('A shelf for everything');
  // Each width differs from the one before, beginning with the 320 of the original, so an old copy
  // can't pass for the new one.
  for (const width of [300, 200, 100]) {
    replace(width);
    // What the site has said a moment ago still counts.
    await expect(async () => {
      await open();
      // The natural width is 0 until the picture has loaded. As above, the step back comes before
      // the comparison, so that a failed attempt can be repeated.
      await expect.poll(widthOf).toBeGreaterThan(0);
      const found = await widthOf();
      await app.goBack();
      expect(found).toBe(width);
    }).toPass();
  }
  await open();
  // This time the picture is replaced while it is open, and the refresh alone has to bring the new
  // one.
  replace(50);
  await app.locator('page-core-course-activity > ion-header').getByRole('button', { name: 'More options' }).click();
  await app.getByRole('menuitem', { name: 'Refresh' }).click();
  await expect.poll(widthOf).toBe(50);
});

test('a file that the application can show stands in the screen, and any other behind a button', async ({
  app,
  openCourse,
}) => {
  await openCourse('A shelf for everything');
  const open = (name: string): Promise<void> => app.getByRole('button', { name, exact: true }).click();
  await open('Lighthouse');
  // `complete` is also true for a picture that could not be loaded, so the width is asked for as
  // well.
  const picture = app.getByRole('img', { name: 'lighthouse.svg' });
  await expect
    .poll(() => picture.evaluate((image: HTMLImageElement) => image.complete && image.naturalWidth))
    .toBeGreaterThan(0);
  await app.goBack();
  await open('Timetable of the ferry');
  // The description may be found more than once, and a strict locator would refuse that; the last
  // one is enough.
  await expect(app.getByText('Be there ten minutes before.').last()).toBeVisible();
  await expect(app.getByRole('button', { name: 'Open the file' })).toBeVisible();
  await app.goBack();
  await open('A file that somebody has forgotten');
  await expect(app.getByText('This activity has no file.')).toBeVisible();
});
