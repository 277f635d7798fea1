import { expectStored } from '../../../../../testing/application';
import { expect, test } from '../../../../../testing/e2e';
import { begin, handIn, next, player, question } from '../../e2e/steps';
import { attemptsAt } from '../../practice/quizzes';

test('a rule and a type of question that only the site has reach it with what was entered', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('How much is it?');
  await begin(app, 'Estimates');
  const start = app.getByRole('button', { name: 'Start attempt' });
  const promise = app.getByLabel('Nobody helps me.');
  await expect(promise).toBeVisible();
  await start.click();
  expect(attemptsAt(site.world), 'nothing is sent without the promise').toHaveLength(0);
  await promise.check();
  await start.click();

  await question(app, 1).getByLabel('Your estimate').fill('70');
  await expect(question(app, 1).locator('output')).toHaveText('70');
  await next(app);
  await handIn(app);
  await expect(app.getByText('Your grade: 10 out of 10')).toBeVisible();
});

test('a behaviour that only the site has stands with its questions', async ({ app, openCourse }) => {
  await openCourse('How much is it?');
  await begin(app, 'Estimates with help');
  await question(app, 1).getByText('Help').click();
  await expect(question(app, 1).getByText('Whoever is off by five')).toBeVisible();
});

test('a question whose template fails ends the attempt, and the site gets what was answered before', async ({
  app,
  site,
  openCourse,
}) => {
  const { methods } = site.world.plugins!.find(({ addon }) => addon === 'slider')!;
  const { question: describe } = methods;
  methods['question'] = (...args) => {
    const { templates, javascript } = describe(...args);

    return { templates: [{ html: `${templates![0].html}{{ field.value > 80 && field.a.b }}` }], javascript };
  };
  await openCourse('How much is it?');
  await begin(app, 'Estimates');
  await app.getByLabel('Nobody helps me.').check();
  await app.getByRole('button', { name: 'Start attempt' }).click();
  await question(app, 1).getByLabel('Your estimate').fill('70');
  await expectStored(app, ':answered');
  await question(app, 1).getByLabel('Your estimate').fill('90');
  await app.getByRole('alertdialog').getByRole('button', { name: 'OK' }).click();
  await player(app).getByRole('button', { name: 'Back' }).click();
  // With the promise, which the user has made once.
  await expect.poll(() => attemptsAt(site.world)[0].questions[0].response).toEqual({ answer: '70' });
});

test('without what a rule wants to know no attempt begins', async ({ app, site, openCourse }) => {
  const rule = site.world.plugins!.find(({ addon }) => addon === 'pledge')!;
  rule.methods['rule'] = () => ({ templates: [{ html: '<p>{{ quiz.promise.text }}</p>' }] });
  await openCourse('How much is it?');
  await begin(app, 'Estimates');
  await app.getByRole('button', { name: 'Start attempt' }).click();
  await expect(app.getByText('This part could not be shown.')).toBeVisible();
  expect(attemptsAt(site.world)).toHaveLength(0);
});
