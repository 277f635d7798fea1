declare module '@classes/server' {
  interface ServerFunctions {
    mod_choice_get_choice: { params: { cmid: number }; answer: AddonModChoiceRecord };
    /** The options take the place of the user's earlier answer; none removes it. Answers with what the user sees then. */
    mod_choice_answer: { params: { cmid: number; options: number[] }; answer: AddonModChoiceRecord };
  }
}

export interface AddonModChoiceRecord {
  id: number;
  name: string;
  /** Several options may be chosen. */
  allowmultiple: boolean;
  /** The options take a limited number of answers each. */
  limitanswers: boolean;
  /** The answer may be changed and removed. */
  allowupdate: boolean;
  /** In seconds; 0 for always. */
  timeopen: number;
  timeclose: number;
  /** Who answers sees the results: never, once they have answered, once it is closed, or always. */
  showresults: 'never' | 'answered' | 'closed' | 'always';
  /** The results tell who has chosen what. */
  publish: boolean;
  /** The user may answer while it is open. */
  mayanswer: boolean;
  /** None before it opens, unless they may be seen by then. */
  options: AddonModChoiceOptionRecord[];
  /** Only what the user may see now. */
  results?: AddonModChoiceResultRecord[];
}

export interface AddonModChoiceOptionRecord {
  id: number;
  /** Markup. */
  text: string;
  countanswers: number;
  maxanswers: number;
  /** The user has chosen it. */
  checked: boolean;
}

export interface AddonModChoiceResultRecord {
  /** Of the option. */
  id: number;
  text: string;
  numberofuser: number;
  /** Of all who have answered. */
  percentageamount: number;
  /** Only with `publish`. */
  userresponses?: AddonModChoiceResponseRecord[];
}

export interface AddonModChoiceResponseRecord {
  userid: number;
  fullname: string;
  profileimageurl?: string;
}
