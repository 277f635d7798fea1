import { NgModule, inject } from '@angular/core';

import { CoreQuestionDelegate, type CoreQuestionHandler } from '@core/question/providers/delegate';

const TYPES: Record<string, CoreQuestionHandler['getComponent']> = {
  description: () => import('./description/description').then((m) => m.AddonQtypeDescriptionComponent),
  multichoice: () => import('./multichoice/multichoice').then((m) => m.AddonQtypeMultichoiceComponent),
  shortanswer: () => import('./shortanswer/shortanswer').then((m) => m.AddonQtypeShortAnswerComponent),
};

/** The types of questions that every site has. */
@NgModule()
export class AddonQtypeModule {
  constructor() {
    const delegate = inject(CoreQuestionDelegate);
    Object.entries(TYPES).forEach(([type, getComponent]) =>
      delegate.registerHandler({ name: `AddonQtype:${type}`, type, getComponent }),
    );
  }
}
