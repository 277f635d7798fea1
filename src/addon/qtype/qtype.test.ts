import type { Injector } from '@angular/core';
import { afterAll, beforeAll, expect, it } from 'vitest';

import { CoreQuestionDelegate } from '@core/question/providers/delegate';
import type { CoreQuestionRecord } from '@core/question/server';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices } from '../../testing/services';
import { AddonQtypeModule } from './qtype.module';

let site: PracticeSite;
let services: Injector;

beforeAll(async () => {
  site = await PracticeSite.start();
  services = createServices();
  services.get(CoreFeaturesProvider).add([AddonQtypeModule]);
  await services.get(CoreSitesProvider).newSite(site.url, site.createToken(site.world.getUser('mina')!));
});
afterAll(() => site.stop());

it.each([
  ['numerical', '٩٩٫٨', '99.8'],
  ['calculated', '۱٬۲۳۴', '1234'],
  ['numerical', '\u200e−３،５', '-3,5'],
  ['numerical', '−1.6E−19', '-1.6E-19'],
  ['numerical', '5 m s−1', '5 m s−1'],
  ['multianswer', '٣٫٥', '3.5'],
  ['multianswer', '–٣', '-3'],
  ['multianswer', '1914–1918', '1914–1918'],
  ['multianswer', '٣ - ٤', '٣ - ٤'],
  ['multianswer', '٠١٢ ٣٤٥', '٠١٢ ٣٤٥'],
  ['multianswer', 'الفصل ٣', 'الفصل ٣'],
  // Its teacher may have written the right answer with these digits.
  ['shortanswer', '٤٢', '٤٢'],
])(
  'an answer to a question of the type "%s" may have the digits and signs of any language',
  async (type, typed, sent) => {
    const question = { type, html: '' } as CoreQuestionRecord;

    expect(await services.get(CoreQuestionDelegate).prepareAnswers(question, { answer: typed }, false)).toEqual({
      answer: sent,
    });
  },
);
