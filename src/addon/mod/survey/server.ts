declare module '@classes/server' {
  interface ServerFunctions {
    mod_survey_get_survey: { params: { cmid: number }; answer: AddonModSurveyRecord };
    /** Each user answers once. */
    mod_survey_submit_answers: { params: { cmid: number; answers: AddonModSurveyAnswers }; answer: null };
  }
}

/**
 * By the name of the question: the text, or the position of the chosen option, which is counted from 1 in a category and
 * from 0 elsewhere.
 */
export type AddonModSurveyAnswers = Record<string, number | string>;

export interface AddonModSurveyRecord {
  id: number;
  name: string;
  /** The user has answered. */
  surveydone: boolean;
  /** In their order. */
  questions: AddonModSurveyQuestion[];
}

/** All texts are plain. */
export interface AddonModSurveyQuestion {
  id: number;
  name: string;
  text: string;
  /** Begins the sentences of a category. */
  intro?: string;
  /** 0: a text, above: one of the options, below: nothing to answer. */
  type: number;
  required: boolean;
  options: string[];
  /** Of a category, which all have its options; none of what stands alone. */
  questions: Pick<AddonModSurveyQuestion, 'id' | 'name' | 'text' | 'required'>[];
}
