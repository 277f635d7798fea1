import type { CoreQuestionHandler } from '@core/question/providers/delegate';
import type { CoreFeature } from '@providers/features';

const TYPES: Record<string, CoreQuestionHandler['getComponent']> = {
  description: () => import('./description/description').then((m) => m.AddonQtypeDescriptionComponent),
  multichoice: () => import('./multichoice/multichoice').then((m) => m.AddonQtypeMultichoiceComponent),
  shortanswer: () => import('./shortanswer/shortanswer').then((m) => m.AddonQtypeShortAnswerComponent),
};

/** The types of questions that every site has. */
export const AddonQtypeModule: CoreFeature = {
  handlers: {
    CoreQuestionDelegate: Object.entries(TYPES).map(([type, getComponent]) => ({
      name: `AddonQtype:${type}`,
      type,
      getComponent,
    })),
  },
};
