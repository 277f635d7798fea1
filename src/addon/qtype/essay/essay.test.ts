// @vitest-environment jsdom
import { ChangeDetectorRef } from '@angular/core';
import { expect, it } from 'vitest';

import type { CoreQuestionRecord } from '@core/question/server';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { parseMarkup } from '@providers/utils/sanitizer';

import { createServices, inServices } from '../../../testing/services';
import { AddonQtypeEssayComponent } from './essay';

it.each([
  ['while it is answered', '<input type="hidden" name="q7:1_:sequencecheck" value="1">', true],
  ['but not in a review, where nothing can be added', '', false],
])('an essay that takes files says that the application takes none, %s', (_, check, isSaid) => {
  const services = createServices([
    { provide: ChangeDetectorRef, useValue: {} },
    { provide: CoreDomUtilsProvider, useValue: { convertToElement: parseMarkup } },
  ]);
  const component = inServices(services, () => new AddonQtypeEssayComponent());
  component.question = {
    type: 'essay',
    html: `${check}<div class="qtext"></div><div class="answer"><div class="response"></div></div><div class="attachments"></div>`,
  } as CoreQuestionRecord;
  component.ngOnInit();

  expect(component.question.allowsAttachments).toBe(isSaid);
});
