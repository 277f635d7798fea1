/*
 * Adds the practice version of a plain text, with an example and no controls or marking.
 */
import { addQuestionType } from '@core/question/practice/questions';
import { definePractice } from '@site/practice';

export default definePractice({
  setup() {
    addQuestionType('description', {
      example: {
        type: 'description',
        text: '<p>What follows has one question of each kind. Take your time.</p>',
      },
    });
  },
});
