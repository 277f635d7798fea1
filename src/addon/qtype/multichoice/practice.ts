import {
  type PracticeQuestion,
  type PracticeQuestionView,
  type PracticeResponse,
  addQuestionType,
  attributes,
} from '@core/question/practice/questions';
import { definePractice } from '@site/practice';

interface MultichoiceQuestion extends PracticeQuestion {
  /** What each is worth, in parts of the whole mark, and what the user hears after choosing it. */
  options: { text: string; fraction: number; feedback?: string }[];
  /** Several may be chosen. */
  multi?: boolean;
}

const isChosen = ({ multi }: MultichoiceQuestion, response: PracticeResponse, index: number): boolean =>
  multi ? response[`choice${index}`] === '1' : response['answer'] === String(index);

export default definePractice({
  setup() {
    addQuestionType<MultichoiceQuestion>('multichoice', {
      example: {
        type: 'multichoice',
        text: '<p>Which of these are made of cells?</p>',
        multi: true,
        options: [
          { text: 'An onion', fraction: 0.5 },
          { text: 'A grain of salt', fraction: -0.5, feedback: 'Salt is a crystal.' },
          { text: 'You', fraction: 0.5 },
        ],
      },
      controls,
      isAnswered: (response) =>
        Object.entries(response).some(([name, value]) => value && !(name !== 'answer' && value === '0')),
      grade: (question, response) =>
        Math.max(
          0,
          question.options.reduce(
            (sum, { fraction }, index) => sum + (isChosen(question, response, index) ? fraction : 0),
            0,
          ),
        ),
      rightAnswer: ({ options }) =>
        options
          .filter(({ fraction }) => fraction > 0)
          .map(({ text }) => text.replace(/<[^>]+>/g, ''))
          .join(', '),
    });
  },
});

function controls(question: MultichoiceQuestion, view: PracticeQuestionView): string {
  const { multi, options } = question;
  const rows = options.map(({ text, feedback, fraction }, index) => {
    const chosen = isChosen(question, view.response, index);
    const name = view.name(multi ? `choice${index}` : 'answer');
    const id = `${name}${multi ? '' : index}`;
    const field = attributes({
      type: multi ? 'checkbox' : 'radio',
      name,
      id,
      value: multi ? 1 : index,
      checked: chosen,
      disabled: view.readOnly,
    });

    return `<div class="option ${chosen ? view.resultClass(fraction > 0 ? 1 : 0) : ''}">
      ${multi ? `<input ${attributes({ type: 'hidden', name, value: 0, disabled: view.readOnly })}>` : ''}
      <input ${field}> <label for="${id}">${text}</label>
      ${chosen && feedback && view.showsResult ? `<div class="specificfeedback">${feedback}</div>` : ''}
    </div>`;
  });

  return `<div class="prompt">${multi ? 'Select one or more:' : 'Select one:'}</div><div class="answer">${rows.join('')}</div>`;
}
