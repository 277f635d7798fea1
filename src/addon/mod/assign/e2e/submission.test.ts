import type { Page } from '@playwright/test';

import { changeAnswers } from '../../../../testing/answers';
import {
  continueInAnotherTab,
  expectKept,
  expectStored,
  tapCourse,
  useHereAndType,
} from '../../../../testing/application';
import { expect, test } from '../../../../testing/e2e';
import { submissionsAt } from '../practice/assignments';

const COURSE = 'Writing workshop';

const open = (app: Page, name: string) => app.getByRole('button', { name, exact: true }).click();
const form = (app: Page) => app.locator('page-addon-mod-assign-edit');
const editor = (app: Page) => form(app).getByRole('textbox', { name: 'Online text' });
const save = (app: Page) => form(app).getByRole('button', { name: 'Save' }).click();
const choose = async (app: Page, name: string): Promise<void> => {
  const chooser = app.waitForEvent('filechooser');
  await form(app).getByRole('button', { name: 'Add file' }).click();
  await (await chooser).setFiles({ name, mimeType: 'text/plain', buffer: Buffer.from(name) });
  await expect(form(app).getByText(name)).toBeVisible();
};

test('a learner writes, adds a file, reads it again, and hands in with the statement', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  await open(app, 'Essay outline');
  await app.getByRole('button', { name: 'Add submission' }).click();
  await editor(app).fill('Did the League fall because of its rivals?');
  await expect(form(app).getByText('8 / 500')).toBeVisible();
  // The device stores a copy of each file while its row is in use.
  await choose(app, 'wrong.txt');
  await form(app).getByRole('button', { name: 'Delete' }).click();
  await expectStored(app, 'wrong.txt');
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(form(app).getByText('wrong.txt')).toHaveCount(0);
  await choose(app, 'list.txt');
  await form(app).getByRole('button', { name: 'Edit', exact: true }).click();
  await expectStored(app, 'list.txt');
  await app.keyboard.type('sources');
  await app.keyboard.press('Enter');
  await expect(form(app).getByText('sources.txt')).toBeVisible();
  await save(app);

  const own = app.locator('addon-mod-assign-submission');
  await expect(own.getByText('Draft (not submitted)')).toBeVisible();
  await expect(own.getByText('Did the League fall')).toBeVisible();
  await expect(own.getByText('sources.txt')).toBeVisible();

  await own.getByRole('button', { name: 'Submit assignment' }).click();
  await app.getByRole('button', { name: 'OK' }).click();
  await own.getByRole('checkbox').check();
  await own.getByRole('button', { name: 'Submit assignment' }).click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Submit assignment' }).click();
  await expect(own.getByText('Submitted for grading')).toBeVisible();
  await expect(own.getByRole('button', { name: 'Edit submission' })).toBeHidden();
  await expect.poll(() => submissionsAt(site.world).at(-1)!.status).toBe('submitted');
});

test('what is written on a train survives a reload, can be changed, and goes out later', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  await open(app, 'Reading diary');
  await expect(app.getByRole('img', { name: 'A cog under sail' })).toBeVisible();
  await app.context().setOffline(true);
  await app.getByRole('button', { name: 'Edit submission' }).click();
  await editor(app).press('End');
  await editor(app).pressSequentially(' It had one sail.');
  await choose(app, 'notes.txt');
  await save(app);
  await expect(app.getByText('Not sent yet')).toBeVisible();

  await app.reload();
  await tapCourse(app, COURSE);
  await open(app, 'Reading diary');
  await app.getByRole('button', { name: 'Edit submission' }).click();
  await expect(editor(app)).toContainText('It had one sail.');
  await expect(form(app).getByText('notes.txt')).toBeVisible();
  await editor(app).press('End');
  await editor(app).pressSequentially(' And no oars.');
  await save(app);
  await app.context().setOffline(false);

  await expect
    .poll(() => submissionsAt(site.world).find(({ files }) => files.length)?.text)
    .toMatch(/(?=.*one sail)(?=.*no oars)(?=.*<img[^>]+"pluginfile:\/cog\.svg")/s);
  await expect(app.getByText('Not sent yet')).toHaveCount(0);
});

test('leaving what was written is asked about, leaving what was not changed isn’t', async ({ app, openCourse }) => {
  await openCourse(COURSE);
  await open(app, 'Reading diary');
  await app.getByRole('button', { name: 'Edit submission' }).click();
  await expect(editor(app)).toContainText('The cog');
  await app.goBack();
  await expect(form(app)).toBeHidden();
  await app.getByRole('button', { name: 'Edit submission' }).click();
  await editor(app).fill('Something else');
  await app.goBack();
  await app.getByRole('button', { name: 'Cancel' }).click();
  await expect(editor(app)).toHaveText('Something else');
});

test('what is corrected, pasted or undone is kept like what is typed', async ({ app, openCourse }) => {
  await openCourse(COURSE);
  await open(app, 'Reading diary');
  await app.getByRole('button', { name: 'Edit submission' }).click();
  await editor(app).click();
  // Spelling checkers write like this.
  await editor(app).evaluate(() => document.execCommand('insertText', false, 'Corrected'));
  await expectStored(app, 'Corrected');
  await editor(app).evaluate((area) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'Pasted');
    area.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  await expectStored(app, 'Pasted');
  await app.keyboard.press('ControlOrMeta+a');
  await app.keyboard.type('Slip');
  await expectStored(app, 'Slip');
  await app.keyboard.press('ControlOrMeta+z');
  await expectStored(app, 'Pasted');
});

test('what is half-written is there after a kill, and can be given up', async ({ app, openCourse, openFromMenu }) => {
  await openCourse(COURSE);
  await open(app, 'Reading diary');
  await app.getByRole('button', { name: 'Edit submission' }).click();
  await editor(app).fill('Half a thought');
  await choose(app, 'half.txt');
  await expectKept(app);
  await app.reload();
  await openFromMenu('Not sent yet');
  const unsent = app.locator('page-core-mainmenu-unsent');
  // No numbers that only the form knows.
  await expect(unsent.locator('core-format-text')).toHaveText(/^Half a thought\D*$/);
  await unsent.getByRole('button', { name: 'Continue' }).click();
  await expect(editor(app)).toHaveText('Half a thought');
  await expect(form(app).getByText('half.txt')).toBeVisible();
  await form(app).getByRole('button', { name: 'Discard' }).click();
  await expect(editor(app)).toContainText('The cog');
  await expect(form(app).getByText('half.txt')).toBeHidden();
  await app.goBack();
  await expect(form(app)).toBeHidden();
});

test('what is half-written comes before handing in, and before the text of the last attempt', async ({
  app,
  openCourse,
}) => {
  await openCourse(COURSE);
  await open(app, 'Portrait of a town');
  for (const [write, end, text] of [
    ['Begin a new attempt', 'Go on from the last attempt', 'Seen from the'],
    ['Edit submission', 'Submit assignment', 'Seen from the tower'],
  ]) {
    await app.getByRole('button', { name: write }).click();
    await editor(app).fill(text);
    await expectKept(app);
    await app.reload();
    await tapCourse(app, COURSE);
    await open(app, 'Portrait of a town');
    await app.getByRole('button', { name: end }).click();
    await expect(editor(app)).toHaveText(text);
    await save(app);
  }
});

test('what comes too late says so, and stays to be read and copied', async ({ app, site, openCourse }) => {
  await openCourse(COURSE);
  await open(app, 'Until noon');
  await expect(app.getByRole('button', { name: 'Add submission' })).toBeVisible();
  await app.context().setOffline(true);
  await app.getByRole('button', { name: 'Add submission' }).click();
  await editor(app).fill('Just in time');
  await save(app);
  await expect(app.getByText('Not sent yet')).toBeVisible();
  site.world.pass(2000);
  await app.context().setOffline(false);

  await app.getByRole('alertdialog').getByRole('button', { name: 'Close' }).click();
  const own = app.locator('addon-mod-assign-submission');
  await expect(own.getByText('Could not be sent')).toBeVisible();
  await expect(own.getByText('its cut-off date has passed')).toBeVisible();
  await expect(own.getByText('Just in time')).toBeVisible();
  await expect(own.getByRole('button', { name: /^Copy/ })).toBeVisible();
});

test('two members of a team change its files and its text, and nothing gets lost', async ({
  app,
  site,
  openCourse,
}) => {
  const assignid = site.world.getModules('assign').find(({ name }) => name === 'Guide through the harbour')!.instance;
  const ours = () => submissionsAt(site.world).findLast(({ assign }) => assign === assignid)!;
  const saveAsLea = async (onlinetext: string, ...added: string[]): Promise<void> => {
    const { files = [], timemodified = 0 } = ours() ?? {};
    const fileurls = files.map(({ fileurl }) => fileurl!);
    const { itemid } = await site.callAs('lea', 'core_files_create_draft_area', { fileurls });
    for (const filename of added) {
      const file = { filename, content: Buffer.from('Lea'), mimetype: 'text/plain', timemodified: site.world.time };
      site.drafts.add(site.world.getUser('lea')!, itemid, file);
    }
    const edit = { assignid, timemodified, editid: onlinetext, submit: false, acceptstatement: false };
    await site.callAs('lea', 'mod_assign_save_submission', { ...edit, plugindata: { onlinetext, files: itemid } });
  };
  // As browsers send it.
  await saveAsLea('<p>To the</p>\r\n<p>harbour</p>', 'map.txt');
  await openCourse(COURSE);
  await open(app, 'Guide through the harbour');
  await app.getByRole('button', { name: 'Edit submission' }).click();
  await choose(app, 'photo.txt');
  await app.context().setOffline(true);
  await save(app);
  await expect(app.getByText('Not sent yet')).toBeVisible();
  await saveAsLea('To the old harbour', 'photo.txt');
  await app.context().setOffline(false);
  await expect
    .poll(() => [ours().text, ...ours().files.map(({ filename }) => filename)])
    .toEqual(['To the old harbour', 'map.txt', 'photo.txt', 'photo (1).txt']);

  await app.getByRole('button', { name: 'Edit submission' }).click();
  await expect(editor(app)).toHaveText('To the old harbour');
  const text = (await editor(app).elementHandle())!;
  await text.focus();
  const last = form(app).getByText('photo (1).txt');
  await expect(last).toBeVisible();
  ours().files.pop();
  // Whoever comes back after a moment only sees what was just read.
  await expect(async () => {
    await app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
    await expect(last).toBeHidden({ timeout: 1000 });
  }).toPass();
  expect(await text.evaluate((element) => element === document.activeElement)).toBe(true);
  await editor(app).fill('By boat');
  await saveAsLea('On foot');
  await save(app);
  await expect(form(app).getByText('On foot')).toBeVisible();
  await form(app).getByRole('button', { name: 'Take this one' }).click();
  await expect(editor(app)).toHaveText('On foot');
  await editor(app).fill('On foot or by boat');
  await save(app);
  await expect.poll(() => ours().text).toContain('On foot or by boat');
});

test('people talk about a submission beside it', async ({ app, openCourse }) => {
  await openCourse(COURSE, 'omar');
  await open(app, 'Essay outline');
  await app.getByRole('heading', { name: 'Submission comments' }).click();
  const comments = app.locator('page-core-comments-viewer');
  await expect(comments.getByRole('heading', { name: 'Submission comments' })).toBeVisible();
  await expect(comments.getByRole('button', { name: 'Add a comment' })).toBeVisible();
});

test('what is not handed in here asks for nothing, and a locked submission can’t be changed', async ({
  app,
  site,
  openCourse,
}) => {
  const { data } = site.world.getModules('assign').find(({ name }) => name === 'Reading diary')!;
  data.locked = [site.world.getUser('mina')!.id];
  await openCourse(COURSE);
  await app.getByText('A talk in the museum').click();
  await expect(app.getByText('No submission').or(app.getByText('Nothing submitted')).first()).toBeVisible();
  await expect(app.getByRole('button', { name: 'Add submission' })).toHaveCount(0);
  await app.goBack();
  await app.getByText('Reading diary').click();
  await expect(app.getByText(/locked/).first()).toBeVisible();
  await expect(app.getByRole('button', { name: 'Edit submission' })).toHaveCount(0);
});

test('the first submission can be written where the site has no record of it, or else the page says why not', async ({
  app,
  site,
  openCourse,
}) => {
  changeAnswers(site, 'mod_assign_get_submission_status', (status) => delete status.submission);
  changeAnswers(site, 'mod_assign_get_assignments', ({ assignments }) => {
    assignments.find(({ name }) => name === 'Essay outline')!.configs = [];
  });
  await openCourse(COURSE);
  await open(app, 'Until noon');
  await app.getByRole('button', { name: 'Add submission' }).click();
  await form(app).getByRole('textbox', { name: 'Text' }).fill('The first word');
  await choose(app, 'first.txt');
  await save(app);
  await expect
    .poll(() => submissionsAt(site.world).at(-1))
    .toMatchObject({ text: expect.stringContaining('first word') });
  expect(submissionsAt(site.world).at(-1)!.files).toHaveLength(1);

  await expect(form(app)).toBeHidden();
  await app.goBack();
  await open(app, 'Essay outline');
  await app.getByRole('button', { name: 'Add submission' }).click();
  await expect(form(app).getByText("The app doesn't know what belongs in this submission.")).toBeVisible();
  await expect(form(app).getByRole('link', { name: 'Open in browser' })).toHaveAttribute('href', /module\?id=/);
  await expect(form(app).getByRole('button', { name: 'Save' })).toBeHidden();
});

test('an assignment can be written in from the hour at which it opens, also without a connection', async ({
  app,
  site,
  openCourse,
}) => {
  await app.clock.install();
  const { data } = site.world.getModules('assign').find(({ name }) => name === 'Not yet open')!;
  data.allowsubmissionsfromdate = site.world.time + 3600;
  const add = app.getByRole('button', { name: 'Add submission' });
  await openCourse(COURSE);
  await open(app, 'Not yet open');
  await expect(app.getByText('and submit your work, from')).toBeVisible();
  await expect(add).toBeHidden();
  await app.context().setOffline(true);
  site.world.pass(3601);
  await app.clock.fastForward(3602000);
  await add.click();
  await editor(app).fill('On the hour');
  await save(app);
  await expect(app.getByText('Not sent yet')).toBeVisible();
  await app.context().setOffline(false);
  await expect.poll(() => submissionsAt(site.world).at(-1)!.text).toContain('On the hour');
});

test('when the end passes, the form says so and keeps the text, and nothing more is offered without a connection', async ({
  app,
  site,
  openCourse,
  openFromMenu,
}) => {
  await app.clock.install();
  const { data } = site.world.getModules('assign').find(({ name }) => name === 'Until noon')!;
  data.cutoffdate = site.world.time + 3600;
  const add = app.getByRole('button', { name: 'Add submission' });
  const lock = form(app).getByText("This can't be saved any more.");
  await openCourse(COURSE);
  await open(app, 'Until noon');
  await add.click();
  await editor(app).fill(`${'\n'.repeat(60)}Nearly done`);
  await expectStored(app, 'Nearly done');
  await app.context().setOffline(true);
  site.world.pass(3601);
  await app.clock.fastForward(3602000);
  await expect(lock).toBeInViewport();
  // A sentence goes on, and a space scrolls what isn't a field.
  await app.keyboard.press('Space');
  await app.waitForTimeout(1000);
  await expect(lock).toBeInViewport();
  await expect(form(app).getByText('Nearly done')).toBeVisible();
  await expect(form(app).getByRole('button', { name: 'Save' })).toBeHidden();
  await app.goBack();
  await expect(app.getByText('Overdue by')).toBeVisible();
  await expect(add).toBeHidden();

  await openFromMenu('Not sent yet');
  await app.getByRole('button', { name: 'Continue' }).click();
  await expect(form(app).last().getByText('Nearly done')).toBeVisible();
  await expect(lock.last()).toBeVisible();
  data.cutoffdate += 3600;
  // The first calls of a new connection often fail.
  site.faults.set('*', { kind: 'drop' });
  await app.context().setOffline(false);
  await app.clock.runFor(3000);
  site.faults.clear();
  await app.clock.runFor(20000);
  await form(app).last().getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => submissionsAt(site.world).at(-1)!.text).toContain('Nearly done');
});

test('what nobody can hand in is never overdue', async ({ app, site, openCourse }) => {
  const { data } = site.world.getModules('assign').find(({ name }) => name === 'A talk in the museum')!;
  data.duedate = site.world.time - 86400;
  await openCourse(COURSE);
  await open(app, 'A talk in the museum');
  await expect(app.locator('addon-mod-assign-submission').getByText('Due date')).toBeVisible();
  await expect(app.locator('addon-mod-assign-index').getByText(/Overdue/)).toHaveCount(0);
});

test('whoever has written on in another tab goes on behind that, in the same field', async ({ app, openCourse }) => {
  await openCourse(COURSE);
  await open(app, 'Essay outline');
  await app.getByRole('button', { name: 'Add submission' }).click();
  await editor(app).fill('The League fell');
  await expectKept(app);

  const second = await continueInAnotherTab(app);
  await editor(second).fill('The League fell because of its rivals');
  await expectKept(second);
  await useHereAndType(app);
  await expect(editor(app)).toHaveText('The League fell because of its rivals?');

  // What is written there in front of the cursor doesn't move it into another word.
  await app.keyboard.type('!');
  await editor(app).press('Control+Home');
  await expectStored(app, 'rivals?!');
  await second.getByRole('button', { name: 'Use it here' }).click();
  await expect(editor(second)).toHaveText('The League fell because of its rivals?!');
  await editor(second).press('Control+Home');
  await second.keyboard.type('Draft: ');
  await expectKept(second);
  await useHereAndType(app);
  await expect(editor(app)).toHaveText('Draft: ?The League fell because of its rivals?!');
});
