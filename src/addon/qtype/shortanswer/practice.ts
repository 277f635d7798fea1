import { type PracticeQuestion, addQuestionType, attributes } from '@core/question/practice/questions';
import { definePractice } from '@site/practice';

interface ShortAnswerQuestion extends PracticeQuestion {
  /** Every text that counts as right. */
  answers: string[];
}

const gradeOf = ({ answers }: ShortAnswerQuestion, answer = ''): number =>
  answers.some((right) => right.toLowerCase() === answer.trim().toLowerCase()) ? 1 : 0;

export default definePractice({
  setup() {
    addQuestionType<ShortAnswerQuestion>('shortanswer', {
      example: {
        type: 'shortanswer',
        text: '<p>What is the movement of water through a membrane called?</p>',
        answers: ['Osmosis'],
      },
      controls: (question, view) => {
        const value = view.response['answer'] ?? '';
        const input = attributes({
          type: 'text',
          name: view.name('answer'),
          value,
          readonly: view.readOnly,
          class: value && view.resultClass(gradeOf(question, value)),
        });

        return `<div class="answer"><label>Answer: <input ${input}></label></div>`;
      },
      grade: (question, { answer }) => gradeOf(question, answer),
      rightAnswer: ({ answers }) => answers[0],
    });
  },
});
