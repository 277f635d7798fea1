/*
 * Defines the practice version of the question with words to put into gaps. The gaps are worked
 * out anew from the text and the words on each call, so nothing is kept between drawing and
 * marking. The text shows the gaps, while the tray of words and the hidden fields come from the
 * controls.
 */
import { PracticeGaps, drawResult } from '@core/question/practice/fields';
import { drawPlaceFields, drawTray } from '@core/question/practice/placing';
import { type PracticeQuestion, addQuestionType } from '@core/question/practice/questions';
import { definePractice } from '@site/practice';

interface WordsQuestion extends PracticeQuestion {
  words: string[];
}

const gapsOf = ({ text, words }: WordsQuestion): PracticeGaps => new PracticeGaps(text, words);

export default definePractice({
  setup() {
    addQuestionType<WordsQuestion>('ddwtos', {
      example: {
        type: 'ddwtos',
        text: '<p>Water moves from the side with [[1]] salt to the side with [[2]] salt. That is why a cell [[4]] in salt water.</p>',
        words: ['less', 'more', 'no', 'shrinks', 'swells', 'bursts'],
      },
      text: (question, view) => {
        const gaps = gapsOf(question);

        return gaps.draw((field, number) => {
          const isRight = gaps.isRight(number, view.response);
          // An empty gap gets no result class, so it isn't shown as wrong.
          const result = view.response[field] ? view.resultClass(Number(isRight)) : '';

          return `<span class="drop group1 place${number} ${result}">${drawResult(view, field, isRight)}</span>`;
        });
      },
      controls: (question, view) => {
        const { choices, answers } = gapsOf(question);

        return drawTray(choices, 'answercontainer', view) + drawPlaceFields(view, answers.length);
      },
      // Number() makes 0 of both "" and "0", so a response with only these counts as unanswered,
      // while a single "3" is enough.
      isAnswered: (response) => Object.values(response).some(Number),
      isComplete: (question, response) => gapsOf(question).isComplete(response),
      grade: (question, response) => gapsOf(question).grade(response),
      rightAnswer: (question) => gapsOf(question).answers.join(', '),
    });
  },
});
