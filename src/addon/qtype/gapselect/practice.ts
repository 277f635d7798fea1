import { drawSelect, share } from '@core/question/practice/fields';
import { type PracticeQuestion, addQuestionType } from '@core/question/practice/questions';
import { definePractice } from '@site/practice';

interface GapQuestion extends PracticeQuestion {
  /** The text has "[[1]]" where the first of them belongs. */
  words: string[];
}

const GAP = /\[\[(\d+)\]\]/g;
const gapsOf = ({ text }: GapQuestion): string[] => Array.from(text.matchAll(GAP), ([, choice]) => choice);

export default definePractice({
  setup() {
    addQuestionType<GapQuestion>('gapselect', {
      example: {
        type: 'gapselect',
        text: '<p>Water moves from the side with [[1]] salt to the side with [[2]] salt.</p>',
        words: ['less', 'more', 'no'],
      },
      text: (question, view) => {
        const options = question.words.map((word, index): [string, string] => [String(index + 1), word]);
        let gap = 0;

        return question.text.replace(GAP, (_, choice) => {
          const field = `p${++gap}`;

          return drawSelect(view, field, options, Number(view.response[field] === choice), { title: `Gap ${gap}` });
        });
      },
      isComplete: (question, response) => gapsOf(question).every((_, index) => response[`p${index + 1}`]),
      grade: (question, response) =>
        share(gapsOf(question).map((choice, index) => response[`p${index + 1}`] === choice)),
      rightAnswer: (question) =>
        gapsOf(question)
          .map((choice) => question.words[Number(choice) - 1])
          .join(', '),
    });
  },
});
