import { Injectable } from '@angular/core';

import type { AddonModSurveyQuestion } from '../server';

/** An entry of the screen: a category, a question in it, or one that stands alone. */
export interface AddonModSurveyQuestionRecord {
  name: string;
  text: string;
  intro?: string;
  /** Of a question that takes an answer, in the order of the screen. */
  num?: number;
  type: number;
  /** Id of the category; 0 outside of one. */
  parent: number;
  required: boolean;
  optionsArray: string[];
  /** Names of the category's questions. */
  multiArray?: string[];
}

@Injectable({ providedIn: 'root' })
export class AddonModSurveyHelperProvider {
  /** The site's questions as one list, in which the questions of a category follow it. */
  formatQuestions(questions: AddonModSurveyQuestion[]): AddonModSurveyQuestionRecord[] {
    let num = 0;

    return questions.flatMap(({ id, questions: parts, options, ...question }): AddonModSurveyQuestionRecord[] => {
      const entry = { ...question, parent: 0, optionsArray: options };

      return parts.length
        ? [
            { ...entry, multiArray: parts.map(({ name }) => name) },
            ...parts.map(({ name, text, required }) => ({
              name,
              text,
              required,
              num: ++num,
              type: 1,
              parent: id,
              optionsArray: options,
            })),
          ]
        : [{ ...entry, num: entry.type < 0 ? undefined : ++num }];
    });
  }
}
