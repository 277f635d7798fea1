import type { Page } from '@playwright/test';

import { tapCourse } from '../../../../testing/application';

export const COURSE = 'Exams without fear';
export const AWKWARD = 'Exams that nobody hopes for';

export const player = (app: Page) => app.locator('page-addon-mod-quiz-player');
export const question = (app: Page, number: number) => player(app).getByRole('region', { name: `Question ${number}` });
export const next = (app: Page) => player(app).locator('ion-footer').getByRole('button', { name: 'Next' }).click();

/** Opens a quiz from its course and begins an attempt, or goes on with it. */
export async function begin(app: Page, name: string): Promise<void> {
  await app.getByRole('button', { name, exact: true }).click();
  await app.getByRole('button', { name: /^(Start the quiz|Continue your attempt)$/ }).click();
}

/** For a moment the site isn't asked again for what another screen has just read. */
export const letAnswersAge = (app: Page) => app.waitForTimeout(3100);

export async function handIn(app: Page): Promise<void> {
  await player(app).getByRole('button', { name: 'Hand in all and finish' }).click();
  await app.getByRole('button', { name: 'OK' }).click();
}

/** Starts the application again, as after a kill, and goes back to the course. */
export async function openAgain(app: Page): Promise<void> {
  await app.reload();
  await tapCourse(app, COURSE);
}
