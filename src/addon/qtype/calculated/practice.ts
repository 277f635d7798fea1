import { drawInput, drawSelect, mixed } from '@core/question/practice/fields';
import {
  type PracticeQuestion,
  type PracticeQuestionType,
  type PracticeQuestionView,
  type PracticeResponse,
  addQuestionType,
  attributes,
} from '@core/question/practice/questions';
import { definePractice } from '@site/practice';

interface CalculatedQuestion extends PracticeQuestion {
  answer: number;
  /** How far an answer may be off. */
  tolerance?: number;
  /** The first is the right one. */
  units?: string[];
  unitsAsList?: boolean;
}

/** The answer stands here, and not below the text. */
const GAP = '[[1]]';

const isRight = ({ answer, tolerance = 0 }: CalculatedQuestion, given = ''): boolean =>
  given.trim() !== '' && Math.abs(Number(given.replace(',', '.')) - answer) <= tolerance;

const hasRightUnit = ({ units = [] }: CalculatedQuestion, { unit }: PracticeResponse): boolean =>
  mixed(units)[Number(unit) - 1] === units[0];

const definition: Omit<PracticeQuestionType<CalculatedQuestion>, 'example'> = {
  text: (question, view) => question.text.replace(GAP, () => drawAnswer(question, view)),
  controls: (question, view) =>
    question.text.includes(GAP) ? '' : `<div class="answer">${drawAnswer(question, view)}</div>`,
  isComplete: ({ units }, response) => !!response['answer']?.trim() && (!units || !!response['unit']),
  grade: (question, response) =>
    (isRight(question, response['answer']) ? 1 : 0) * (hasRightUnit(question, response) ? 1 : 0.5),
  rightAnswer: ({ answer, units }) => `${answer} ${units?.[0] ?? ''}`.trim(),
};

export default definePractice({
  setup() {
    addQuestionType<CalculatedQuestion>('calculated', {
      ...definition,
      example: {
        type: 'calculated',
        text: '<p>A cell of 10 micrometres doubles its width. How wide is it?</p>',
        answer: 20,
        units: ['µm', 'mm'],
        unitsAsList: true,
      },
    });
    addQuestionType<CalculatedQuestion>('numerical', {
      ...definition,
      example: {
        type: 'numerical',
        text: '<p>At what temperature does water boil at sea level?</p>',
        answer: 100,
        tolerance: 0.5,
        units: ['°C', '°F'],
      },
    });
  },
});

function drawAnswer(question: CalculatedQuestion, view: PracticeQuestionView): string {
  const input = drawInput(view, 'answer', Number(isRight(question, view.response['answer'])));

  return `<label>Answer: ${input}</label> ${drawUnits(question, view)}`;
}

function drawUnits({ units = [], unitsAsList }: CalculatedQuestion, view: PracticeQuestionView): string {
  const options = mixed(units).map((text, index): [string, string] => [String(index + 1), text]);
  const name = view.name('unit');
  if (unitsAsList) {
    return `<label for="${name}">Unit</label> ${drawSelect(view, 'unit', options, 1, { id: name })}`;
  }

  return options
    .map(([value, text]) => {
      const given = { type: 'radio', name, value, id: name + value, disabled: view.readOnly };

      return `<input ${attributes({ ...given, checked: view.response['unit'] === value })}> <label for="${name}${value}">${text}</label>`;
    })
    .join(' ');
}
