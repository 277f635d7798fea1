import { inject } from '@angular/core';

import { CoreTranslateProvider } from '@providers/translate';
import { isEmptyMarkup } from '@providers/utils/html';

import type {
  AddonWorkshopAssessmentStrategyErrors,
  AddonWorkshopAssessmentStrategyHandler,
  AddonWorkshopAssessmentStrategyValues,
} from '../providers/strategy-delegate';
import type { AddonModWorkshopAssessmentFormRecord, AddonModWorkshopCriterionRecord } from '../server';

type Answer = 'grade' | 'peercomment' | 'chosenlevelid';

/** The grading strategies that the application brings along. */
export function strategyHandlers(): AddonWorkshopAssessmentStrategyHandler[] {
  const translate = inject(CoreTranslateProvider);
  /** @param required The answer that no criterion may lack; `problem` says so. */
  const strategy = (
    strategyName: string,
    answers: Answer[],
    required: Answer,
    problem: string,
    getComponent: () => Promise<unknown>,
  ): AddonWorkshopAssessmentStrategyHandler => ({
    name: `AddonModWorkshopAssessmentStrategy_${strategyName}`,
    strategyName,
    getComponent,
    getOriginalValues: async (form) =>
      shownCriteria(form).map((criterion, index) =>
        Object.fromEntries(
          answers.map((answer) => [answer, takeOver(answer, form.data?.[`${answer}_${index}`], criterion)]),
        ),
      ),
    hasDataChanged: (originalValues, currentValues) =>
      currentValues.some((values, index) =>
        answers.some((answer) => String(values[answer] ?? '') !== String(originalValues[index]?.[answer] ?? '')),
      ),
    prepareAssessmentData: async (currentValues, form) => {
      const errors: AddonWorkshopAssessmentStrategyErrors = {};
      const data: AddonWorkshopAssessmentStrategyValues = {};
      shownCriteria(form).forEach((criterion, index) => {
        const values = currentValues[index] ?? {};
        if (isMissing(required, values[required], criterion)) {
          errors[`${required}_${index}`] = translate.instant(problem);
        }
        answers.forEach((answer) => (data[`${answer}_${index}`] = values[answer] ?? ''));
      });
      if (Object.keys(errors).length) {
        throw errors;
      }

      return data;
    },
  });

  return [
    strategy('accumulative', ['grade', 'peercomment'], 'grade', 'addon.mod_workshop.choosegrade', () =>
      import('./forms').then((m) => m.AddonModWorkshopAssessmentStrategyAccumulativeComponent),
    ),
    strategy('comments', ['peercomment'], 'peercomment', 'addon.mod_workshop.writecomment', () =>
      import('./forms').then((m) => m.AddonModWorkshopAssessmentStrategyCommentsComponent),
    ),
    strategy('numerrors', ['grade', 'peercomment'], 'grade', 'addon.mod_workshop.chooseanswer', () =>
      import('./forms').then((m) => m.AddonModWorkshopAssessmentStrategyNumErrorsComponent),
    ),
    strategy('rubric', ['chosenlevelid'], 'chosenlevelid', 'addon.mod_workshop.chooselevel', () =>
      import('./forms').then((m) => m.AddonModWorkshopAssessmentStrategyRubricComponent),
    ),
  ];
}

export function shownCriteria({
  fields,
  dimenssionscount = 0,
}: AddonModWorkshopAssessmentFormRecord): AddonModWorkshopCriterionRecord[] {
  return fields.slice(0, dimenssionscount);
}

/** What can be chosen for an answer; nothing where it is written. */
export function choicesOf(
  answer: Answer,
  { grades, grade0, grade1, fields }: AddonModWorkshopCriterionRecord,
): (number | string)[] | undefined {
  if (answer === 'chosenlevelid') {
    return (fields ?? []).map(({ levelid }) => levelid);
  }
  if (answer === 'grade') {
    return grades?.length
      ? grades.map(({ value }) => value)
      : grade0 !== undefined || grade1 !== undefined
        ? [-1, 1]
        : [];
  }

  return undefined;
}

/** Sites send numbers as texts, too. What can no longer be chosen is no answer. */
function takeOver(answer: Answer, stored: unknown, criterion: AddonModWorkshopCriterionRecord): unknown {
  const choices = choicesOf(answer, criterion);

  return choices ? (choices.find((choice) => String(choice) === String(stored)) ?? '') : (stored ?? '');
}

function isMissing(answer: Answer, value: unknown, criterion: AddonModWorkshopCriterionRecord): boolean {
  const choices = choicesOf(answer, criterion);

  return choices ? choices.length > 0 && !choices.includes(value as string) : isEmptyMarkup(String(value ?? ''));
}
