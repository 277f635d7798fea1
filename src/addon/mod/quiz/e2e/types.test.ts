import type { Locator, Page } from '@playwright/test';

import { expect, test } from '../../../../testing/e2e';
import { attemptsAt, findByName } from '../practice/quizzes';
import { COURSE, begin, handIn, next, player } from './steps';

/** Tap an item, then its place. */
const put = async (question: Locator, item: string, place: string): Promise<void> => {
  await question.getByRole('button', { name: item, exact: true }).first().click();
  await question.getByRole('button', { name: place }).click();
};

/** Gives the right answer to each type of question. */
const ANSWERS: Record<string, (question: Locator, app: Page) => Promise<void>> = {
  calculated: async (question) => {
    await question.getByLabel('Answer:').fill('20');
    await question.getByRole('combobox', { name: 'Unit' }).selectOption('µm');
  },
  ddimageortext: async (question) => {
    await put(question, 'Nucleus', 'Place 1');
    await put(question, 'Mitochondrion', 'Place 2');
    await put(question, 'Membrane', 'Place 3');
  },
  // By keyboard alone.
  ddmarker: async (question, app) => {
    await question.getByRole('button', { name: 'Plans' }).first().press('Enter');
    await question.getByRole('button', { name: 'Energy' }).first().press('Enter');
    for (let step = 0; step < 12; step++) {
      await app.keyboard.press('ArrowRight');
    }
    for (let step = 0; step < 5; step++) {
      await app.keyboard.press('ArrowUp');
    }
  },
  ddwtos: async (question) => {
    await put(question, 'swells', 'Gap 3');
    // A second word takes the place of the first, and the tray takes words back.
    await put(question, 'shrinks', 'Gap 3');
    await put(question, 'no', 'Gap 1');
    await question.getByRole('button', { name: 'Gap 1' }).click();
    await question.getByRole('button', { name: 'more', exact: true }).click();
    await put(question, 'less', 'Gap 1');
    await put(question, 'more', 'Gap 2');
  },
  essay: (question) => question.getByRole('textbox').first().fill('They have to feed what is inside.'),
  gapselect: async (question) => {
    await question.getByRole('combobox').first().selectOption('less');
    await question.getByRole('combobox').last().selectOption('more');
  },
  match: async (question) => {
    const choose = (item: string, answer: string) =>
      question.getByRole('combobox', { name: item }).selectOption(answer);
    await choose('nucleus', 'Keeps the plans');
    await choose('mitochondrion', 'Makes energy usable');
    await choose('membrane', 'Decides what comes in');
  },
  multianswer: async (question) => {
    await question.getByRole('textbox').fill('nucleus');
    await question.getByRole('combobox').selectOption('a hundredth of a millimetre');
  },
  multichoice: async (question) => {
    await question.getByRole('checkbox', { name: 'An onion' }).check();
    await question.getByRole('checkbox', { name: 'You' }).check();
  },
  numerical: async (question) => {
    await question.getByLabel('Answer:').fill('١٠٠');
    await question.getByRole('radio', { name: '°C' }).check();
  },
  shortanswer: (question) => question.getByLabel('Answer:').fill('Osmosis'),
};

test('every type of question is answered, left, opened again and marked', async ({ app, site, openCourse }) => {
  test.setTimeout(180000);
  await openCourse(COURSE);
  await begin(app, 'Every kind of question');
  await expect(player(app).getByRole('region')).toHaveCount(1);
  const [{ questions }] = attemptsAt(site.world);

  for (const { slot, number, question } of questions) {
    const region = player(app).locator(`#addon-mod_quiz-question-${slot}`);
    await expect(region).toBeVisible();
    if (number) {
      await ANSWERS[question.type](region, app);
      await next(app);
      await expect(region).toHaveCount(0);
      const before = JSON.stringify(questions[slot - 1].response);
      // What was answered stands there again, and looking at it changes nothing.
      await player(app)
        .getByRole('button', { name: /^Previous|Return to attempt$/ })
        .last()
        .click();
      await expect(region).toBeVisible();
      await region.getByRole('heading').click();
      await next(app);
      await expect(region).toHaveCount(0);
      expect(JSON.stringify(questions[slot - 1].response), question.type).toBe(before);
    } else {
      await next(app);
    }
  }
  await expect(player(app).getByText(/Not yet answered|Incomplete answer/)).toHaveCount(0);
  await handIn(app);
  await expect(app.getByRole('button', { name: 'Start another attempt' })).toBeVisible();
  const marks = questions.filter(({ number }) => number).map(({ question, mark }) => [question.type, mark]);
  expect(marks).toEqual(marks.map(([type]) => [type, type === 'essay' ? undefined : 1]));

  // In a text, too, more than a colour says what is right.
  await app.locator('addon-mod-quiz-index ion-item').click();
  await app.getByRole('button', { name: 'Review' }).click();
  await app.getByRole('button', { name: 'Questions', exact: true }).click();
  await app.getByText('Show all questions on one page').first().click();
  const gaps = app.getByRole('region').filter({ hasText: 'That is why a cell' });
  await expect(gaps.getByRole('img', { name: 'Correct' })).toHaveCount(3);
});

test('a number is typed where its question has the box, and is reviewed without marks', async ({
  app,
  site,
  openCourse,
}) => {
  const { data } = findByName(site.world, 'For the train').module;
  Object.assign(data, {
    hidesMarks: true,
    feedback: [[0, '<p>Have another look at figure 4.</p>']],
    pages: [
      [{ type: 'numerical', text: '<p>Water boils at [[1]] at sea level.</p>', answer: 100, units: ['°C', '°F'] }],
    ],
  });
  await openCourse(COURSE);
  await begin(app, 'For the train');
  await player(app).getByRole('textbox').fill('100');
  await player(app).getByRole('radio', { name: '°C' }).check();
  await next(app);
  await handIn(app);
  await expect(app.getByText('Have another look at figure 4.')).toBeVisible();
  expect(attemptsAt(site.world)[0].questions[0].response).toEqual({ answer: '100', unit: '1' });

  await app.locator('addon-mod-quiz-index ion-item').click();
  await app.getByRole('button', { name: 'Review' }).click();
  const review = app.locator('page-addon-mod-quiz-review');
  await expect(review.getByText('Marked out of 1')).toBeVisible();
  await expect(review.getByRole('textbox')).toHaveValue('100');
});
