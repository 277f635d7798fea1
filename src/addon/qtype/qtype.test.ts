import { expect, it } from 'vitest';

import { CoreQuestionDelegate } from '@core/question/providers/delegate';
import type { CoreQuestionRecord } from '@core/question/server';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices } from '../../testing/services';
import { AddonQtypeModule } from './qtype.module';

it.each([
  ['numerical', '٩٩٫٨', '99.8'],
  ['calculated', '۱٬۲۳۴', '1234'],
  ['multianswer', '٣٫٥', '3.5'],
  ['multianswer', 'الفصل ٣', 'الفصل ٣'],
  // Its teacher may have written the right answer with these digits.
  ['shortanswer', '٤٢', '٤٢'],
])('an answer to a question of the type "%s" may have the digits of any language', async (type, typed, sent) => {
  const site = await PracticeSite.start();
  const services = createServices();
  services.get(CoreFeaturesProvider).add([AddonQtypeModule]);
  await services.get(CoreSitesProvider).newSite(site.url, site.createToken(site.world.getUser('mina')!));
  const question = { type, html: '' } as CoreQuestionRecord;

  expect(await services.get(CoreQuestionDelegate).prepareAnswers(question, { answer: typed }, false)).toEqual({
    answer: sent,
  });
  await site.stop();
});
