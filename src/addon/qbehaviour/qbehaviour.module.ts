import type { CoreQuestionBehaviourHandler } from '@core/question/providers/behaviour-delegate';
import type { CoreFeature } from '@providers/features';

type Components = CoreQuestionBehaviourHandler['getQuestionComponents'];

/** Buttons and feedback belong to every question, so most behaviours add nothing. */
const nothing: Components = () => [];
const certainty: Components = async (_, question) => {
  const { AddonQbehaviourDeferredCBMComponent, loadCertainty } = await import('./deferredcbm/deferredcbm');
  loadCertainty(question);

  return [AddonQbehaviourDeferredCBMComponent];
};

const BEHAVIOURS: Record<string, Components> = {
  adaptive: nothing,
  adaptivenopenalty: nothing,
  deferredcbm: certainty,
  deferredfeedback: nothing,
  immediatecbm: certainty,
  immediatefeedback: nothing,
  informationitem: async (_, question) => {
    const { AddonQbehaviourInformationItemComponent, loadSeenInput } =
      await import('./informationitem/informationitem');
    loadSeenInput(question);

    return [AddonQbehaviourInformationItemComponent];
  },
  interactive: nothing,
  manualgraded: nothing,
};

/** The ways of answering and marking that every site has. */
export const AddonQbehaviourModule: CoreFeature = {
  handlers: {
    CoreQuestionBehaviourDelegate: Object.entries(BEHAVIOURS).map(([type, getQuestionComponents]) => ({
      name: `AddonQbehaviour:${type}`,
      type,
      getQuestionComponents,
    })),
  },
};
