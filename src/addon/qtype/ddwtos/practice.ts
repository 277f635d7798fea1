import { share } from '@core/question/practice/fields';
import { drawPlaceFields, drawTray } from '@core/question/practice/placing';
import { type PracticeQuestion, addQuestionType } from '@core/question/practice/questions';
import { definePractice } from '@site/practice';

interface WordsQuestion extends PracticeQuestion {
  /** The text has "[[1]]" where the first of them belongs. */
  words: string[];
}

const GAP = /\[\[(\d+)\]\]/g;
const gapsOf = ({ text }: WordsQuestion): string[] => Array.from(text.matchAll(GAP), ([, choice]) => choice);

export default definePractice({
  setup() {
    addQuestionType<WordsQuestion>('ddwtos', {
      example: {
        type: 'ddwtos',
        text: '<p>Water moves from the side with [[1]] salt to the side with [[2]] salt. That is why a cell [[4]] in salt water.</p>',
        words: ['less', 'more', 'no', 'shrinks', 'swells', 'bursts'],
      },
      text: (question, view) => {
        let gap = 0;

        return question.text.replace(GAP, (_, choice) => {
          const result = view.response[`p${++gap}`]
            ? view.resultClass(Number(view.response[`p${gap}`] === choice))
            : '';

          return `<span class="drop group1 place${gap} ${result}"></span>`;
        });
      },
      controls: (question, view) =>
        drawTray(question.words, 'answercontainer', view) + drawPlaceFields(view, gapsOf(question).length),
      isAnswered: (response) => Object.values(response).some((value) => Number(value)),
      isComplete: (question, response) => gapsOf(question).every((_, index) => Number(response[`p${index + 1}`])),
      grade: (question, response) =>
        share(gapsOf(question).map((choice, index) => response[`p${index + 1}`] === choice)),
      rightAnswer: (question) =>
        gapsOf(question)
          .map((choice) => question.words[Number(choice) - 1])
          .join(', '),
    });
  },
});
