import type { Locator, Page } from '@playwright/test';

import type { PracticeAssignmentPlace } from '@addon/mod/assign/practice/assignments';
import { addGrade, gradesAt } from '@addon/mod/assign/practice/grades';
import { attemptsAt, findByName, finish } from '@addon/mod/quiz/practice/quizzes';
import type { PracticeSite } from '@site/server';

import { tapCourse } from '../../testing/application';
import { expect, test } from '../../testing/e2e';

test.use({ content: ['addon/mod/assign', 'addon/mod/quiz', 'core/user'] });

interface Screen {
  name: string;
  /** Opens it, and gives something that a user reads, hears or has the focus on. */
  open(app: Page, site: PracticeSite): Promise<Locator>;
  /** Somebody changes something else there meanwhile. */
  change(site: PracticeSite): unknown;
  shows: string;
}

const assignment = ({ world }: PracticeSite, name: string) =>
  world.getModule(world.getModules('assign').find((module) => module.name === name)!.id) as PracticeAssignmentPlace;

const SCREENS: Screen[] = [
  {
    name: 'the review of a quiz',
    open: async (app, site) => {
      const quizid = findByName(site.world, 'For the train').module.instance;
      await site.callAs('mina', 'mod_quiz_start_attempt', { quizid, preflightdata: {} });
      finish(attemptsAt(site.world)[0], site.world.time);
      await tapCourse(app, 'Exams without fear');
      await app.getByRole('button', { name: 'For the train', exact: true }).click();
      await app.locator('addon-mod-quiz-index ion-item').click();
      await app.getByRole('button', { name: 'Review' }).click();

      return app.getByRole('region', { name: 'Question 2' }).getByText('the movement of water');
    },
    change: ({ world }) => attemptsAt(world)[0].questions[0].setMark(0.75, 'Well guessed.'),
    shows: 'Well guessed.',
  },
  {
    name: 'the feedback to an assignment',
    open: async (app, site) => {
      const comment = '<p>Listen to <a href="https://example.org/">what I said</a> about it.</p>';
      addGrade(site.world.getUser('mina')!.id, assignment(site, 'Reading diary'), site.world, { grade: 70, comment });
      await tapCourse(app, 'Writing workshop');
      await app.getByRole('button', { name: 'Reading diary', exact: true }).click();
      await app.getByRole('tab', { name: 'Grade', exact: true }).click();

      return app.getByRole('link', { name: 'what I said' });
    },
    change: ({ world }) => (gradesAt(world).at(-1)!.grade = 75),
    shows: '75 / 100',
  },
  {
    name: 'the files of an assignment',
    open: async (app) => {
      await tapCourse(app, 'Writing workshop');
      await app.getByRole('button', { name: 'Essay outline', exact: true }).click();

      return app.getByRole('button', { name: 'Download How I mark outlines.txt' });
    },
    change: (site) => {
      site.world.addFile('mod_assign/outline/An example.txt', 'Why did the Hanse end?', 'text/plain');
      assignment(site, 'Essay outline').module.data.attachments!.unshift('mod_assign/outline/An example.txt');
    },
    shows: 'An example.txt',
  },
  {
    name: 'a profile',
    open: async (app) => {
      await app.getByRole('tab', { name: 'More' }).click();
      await app.getByRole('button', { name: /Mina Sato/ }).click();
      await expect(app.locator('.core-loading-handlers')).toHaveCount(0);

      return app.locator('page-core-user-profile').getByRole('button', { name: 'Blog entries' });
    },
    change: ({ world }) => (world.getUser('mina')!.city = 'Kyoto'),
    shows: 'Kyoto, Japan',
  },
  {
    name: 'what somebody says of themselves',
    open: async (app, { world }) => {
      const value = '<p>I write for <a href="https://example.org/">the school paper</a>.</p>';
      world.getUser('mina')!.customprofilefields = [{ type: 'textarea', name: 'profile_field_about', value }];
      await app.getByRole('tab', { name: 'More' }).click();
      await app.getByRole('button', { name: /Mina Sato/ }).click();
      await app.getByRole('button', { name: 'Details' }).click();

      return app.getByRole('link', { name: 'the school paper' });
    },
    change: ({ world }) => (world.getUser('mina')!.interests = 'Chess'),
    shows: 'Chess',
  },
];

for (const { name, open, change, shows } of SCREENS) {
  test(`who comes back to ${name} finds what has changed, and everything else where it was`, async ({
    app,
    site,
    signIn,
  }) => {
    await signIn();
    const stays = await open(app, site);
    await expect(stays).toBeVisible();
    const element = (await stays.elementHandle())!;
    await change(site);
    // Whoever comes back after a moment only sees what was just read.
    await expect(async () => {
      await app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
      await expect(app.getByText(shows)).toBeVisible({ timeout: 1000 });
    }).toPass();
    expect(await element.evaluate(({ isConnected }) => isConnected)).toBe(true);
  });
}

test('a picture and a recording that could not be loaded come with the connection, though the text stays', async ({
  app,
  site,
  signIn,
}) => {
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="12"><path d="M0 0h30v12z"/></svg>';
  site.world.addFile('mod_assign/diary/drawn.svg', picture, 'image/svg+xml');
  site.world.addFile('mod_assign/diary/said.wav', silence(), 'audio/wav');
  const comment = `<img alt="As I drew it" src="${site.fileUrl('mod_assign/diary/drawn.svg')}">
    <audio controls src="${site.fileUrl('mod_assign/diary/said.wav')}"></audio>`;
  addGrade(site.world.getUser('mina')!.id, assignment(site, 'Reading diary'), site.world, { grade: 70, comment });
  await signIn();
  await tapCourse(app, 'Writing workshop');
  await app.getByRole('button', { name: 'Reading diary', exact: true }).click();
  const tab = app.getByRole('tab', { name: 'Grade', exact: true });
  await expect(tab).toBeVisible();
  await app.context().setOffline(true);
  await tab.click();
  const recording = app.locator('core-format-text audio');
  await expect.poll(() => recording.evaluate((audio: HTMLAudioElement) => audio.error?.code)).toBeGreaterThan(0);

  await app.context().setOffline(false);
  await expect(app.getByAltText('As I drew it')).toHaveJSProperty('naturalWidth', 30);
  await expect(recording).toHaveJSProperty('duration', 1);
});

/** A recording of one second. */
function silence(): Buffer {
  const rate = 8000;
  const header = Buffer.from(`RIFF....WAVEfmt ${'.'.repeat(20)}data....`);
  header.writeUInt32LE(36 + rate, 4);
  header.writeUInt32LE(16, 16);
  header.writeUInt32LE(0x10001, 20);
  header.writeUInt32LE(rate, 24);
  header.writeUInt32LE(rate, 28);
  header.writeUInt32LE(0x80001, 32);
  header.writeUInt32LE(rate, 40);

  return Buffer.concat([header, Buffer.alloc(rate, 128)]);
}
