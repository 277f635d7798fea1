import { expectAccessible } from '../../../../testing/accessibility';
import { expect, test } from '../../../../testing/e2e';
import { exampleQuestions } from '@core/question/practice/questions';

import { COURSE, begin, next, player } from './steps';

test('every type of question, and what stands around them, passes the check of accessibility', async ({
  app,
  openCourse,
}) => {
  test.setTimeout(180000);
  await openCourse(COURSE);
  await app.getByRole('button', { name: 'Quiz: membranes', exact: true }).click();
  await expect(app.getByRole('button', { name: 'Start the quiz' })).toBeVisible();
  await expectAccessible(app, 'index');
  await app.goBack();
  await begin(app, 'Every kind of question');
  for (let slot = 1; slot <= exampleQuestions().length; slot++) {
    await expect(player(app).locator(`#addon-mod_quiz-question-${slot}`)).toBeVisible();
    await expect(player(app).locator('.invisible')).toHaveCount(0);
    await expectAccessible(app, `type ${slot}`);
    await next(app);
  }
  await expect(player(app).getByText('Summary of your attempt')).toBeVisible();
  await expectAccessible(app, 'summary');
  await player(app).getByRole('button', { name: 'Questions' }).click();
  await expect(app.getByText('Finish attempt').first()).toBeVisible();
  await expectAccessible(app, 'navigation');
});
