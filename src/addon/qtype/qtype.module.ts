import type { CoreQuestionHandler } from '@core/question/providers/delegate';
import type { CoreFeature } from '@providers/features';

const calculated = () => import('./calculated/calculated').then((m) => m.AddonQtypeCalculatedComponent);
const match = () => import('./match/match').then((m) => m.AddonQtypeMatchComponent);
const multichoice = () => import('./multichoice/multichoice').then((m) => m.AddonQtypeMultichoiceComponent);

const TYPES: Record<string, CoreQuestionHandler['getComponent']> = {
  calculated,
  calculatedmulti: multichoice,
  calculatedsimple: calculated,
  ddimageortext: () => import('./ddimageortext/ddimageortext').then((m) => m.AddonQtypeDdImageOrTextComponent),
  ddmarker: () => import('./ddmarker/ddmarker').then((m) => m.AddonQtypeDdMarkerComponent),
  ddwtos: () => import('./ddwtos/ddwtos').then((m) => m.AddonQtypeDdwtosComponent),
  description: () => import('./description/description').then((m) => m.AddonQtypeDescriptionComponent),
  essay: () => import('./essay/essay').then((m) => m.AddonQtypeEssayComponent),
  gapselect: () => import('./gapselect/gapselect').then((m) => m.AddonQtypeGapSelectComponent),
  match,
  multianswer: () => import('./multianswer/multianswer').then((m) => m.AddonQtypeMultiAnswerComponent),
  multichoice,
  numerical: calculated,
  randomsamatch: match,
  shortanswer: () => import('./shortanswer/shortanswer').then((m) => m.AddonQtypeShortAnswerComponent),
  truefalse: multichoice,
};

/** Answered with a number, perhaps in Arabic digits. */
const prepareNumber: CoreQuestionHandler['prepareAnswers'] = async (_question, answers) => {
  const { toPlainDigits } = await import('@classes/digits');

  return Object.fromEntries(Object.entries(answers).map(([name, value]) => [name, toPlainDigits(value)]));
};

/** A gap may ask for a number or for words, such as "٣ - ٤", and only a number has one way to be written. */
const prepareGaps: CoreQuestionHandler['prepareAnswers'] = async (question, answers, offline) => {
  const plain = await prepareNumber(question, answers, offline);
  const numbers = Object.entries(plain).filter(([, value]) => /^\s*[+-]?\d*[.,]?\d+\s*$/.test(value));

  return { ...answers, ...Object.fromEntries(numbers) };
};

/** The types of questions that every site has. */
export const AddonQtypeModule: CoreFeature = {
  handlers: {
    CoreQuestionDelegate: Object.entries(TYPES).map(([type, getComponent]) => ({
      name: `AddonQtype:${type}`,
      type,
      getComponent,
      ...(getComponent === calculated && { prepareAnswers: prepareNumber }),
      ...(type === 'multianswer' && { prepareAnswers: prepareGaps }),
    })),
  },
};
