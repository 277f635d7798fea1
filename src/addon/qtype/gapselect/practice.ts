/*
 * Defines the practice version of the text with lists in its gaps. Text and words are turned into
 * gaps afresh on each call, and drawing, marking and the right answer all rest on them. There are
 * no separate controls, since the lists are drawn into the text itself.
 */
import { PracticeGaps, drawResult, drawSelect, withIcon } from '@core/question/practice/fields';
import { type PracticeQuestion, addQuestionType } from '@core/question/practice/questions';
import { definePractice } from '@site/practice';

interface GapQuestion extends PracticeQuestion {
  words: string[];
}

const gapsOf = ({ text, words }: GapQuestion): PracticeGaps => new PracticeGaps(text, words);

export default definePractice({
  setup() {
    addQuestionType<GapQuestion>('gapselect', {
      example: {
        type: 'gapselect',
        text: '<p>Water moves from the side with [[1]] salt to the side with [[2]] salt.</p>',
        words: ['less', 'more', 'no'],
      },
      text: (question, view) => {
        const gaps = gapsOf(question);
        // The values count from 1, so the first word is "1".
        const options = gaps.choices.map((word, index): [string, string] => [String(index + 1), word]);

        return gaps.draw((field, number) => {
          // Worked out for an empty gap as well; the view is passed along with it to the helpers
          // that draw the result.
          const isRight = gaps.isRight(number, view.response);
          const select = drawSelect(view, field, options, Number(isRight), { 'aria-label': `Gap ${number}` });

          return withIcon(select, drawResult(view, field, isRight));
        });
      },
      isComplete: (question, response) => gapsOf(question).isComplete(response),
      grade: (question, response) => gapsOf(question).grade(response),
      rightAnswer: (question) => gapsOf(question).answers.join(', '),
    });
  },
});
