// @vitest-environment jsdom
import { ElementRef } from '@angular/core';
import { afterEach, expect, test, vi } from 'vitest';

import { CoreFeaturesProvider } from '@providers/features';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams, CorePageVisibility } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { PracticeSite } from '@site/server';

import { createServices, inServices, useKeysAsTexts } from '../../../../../testing/services';
import type { AddonModFeedbackAnswers } from '../../classes/way';
import { AddonModFeedbackModule } from '../../feedback.module';
import { AddonModFeedbackFormPage } from './form';

let site: PracticeSite;

afterEach(() => site.stop());

/** Opens a form whose first question is answered with the first choice, and can answer it on another device. */
async function begin() {
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  site = await PracticeSite.start({ content: ['addon/mod/feedback'] });
  const module = site.world.getModules('feedback').find(({ name }) => name === 'Looking back at the lab week')!;
  const shown = new CorePageVisibility();
  shown.setShown(true);
  const remove = vi.fn();
  const services = createServices([
    { provide: CoreNavParams, useValue: new CoreNavParams({ module, courseId: module.course }) },
    { provide: CoreNavController, useValue: { getActive: () => 'form', remove } },
    { provide: CorePageVisibility, useValue: shown },
    { provide: ElementRef, useValue: new ElementRef(document.createElement('div')) },
  ]);
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([AddonModFeedbackModule]);
  const sites = services.get(CoreSitesProvider);
  await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
  const page = inServices(services, () => new AddonModFeedbackFormPage());
  page.ngOnInit();
  await vi.waitFor(() => expect(page.items).toHaveLength(1));
  const [{ id }] = page.items;
  page.answers[id] = 1;
  const answerElsewhere = (answers: AddonModFeedbackAnswers, finish: boolean) =>
    site.callAs('mina', 'mod_feedback_save_response', { cmid: module.id, attempt: 0, answers, page: 1, finish });

  return { services, page, id, remove, answerElsewhere };
}

test('an answer from another device is asked about until the user has decided', async () => {
  const { page, id, answerElsewhere } = await begin();
  const { form } = page;
  form.noticeChanges();
  await answerElsewhere({ [id]: 2 }, false);
  await form.begin({ value: { ...form.value, answers: { [id]: 2 } }, askedAt: performance.now() });
  await page.gotoPage(false);
  expect(form.problem?.theirs).toEqual({ [`answers.${id}`]: 2 });
});

test('who has submitted on another device can give up the answers here, and hears of nothing else', async () => {
  const { services, page, id, remove, answerElsewhere } = await begin();
  await page.gotoPage(false);
  const [{ id: hours }] = page.items;
  await answerElsewhere({ [id]: 1, [hours]: 3 }, true);
  page.answers[hours] = 4;
  await page.gotoPage(false);
  expect(page.form).toMatchObject({ isLocked: true, isWaiting: true });
  await page.form.remove();
  expect(remove).toHaveBeenCalledWith('form');
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(services.get(CoreDomUtilsProvider).showAlert).not.toHaveBeenCalled();
});
