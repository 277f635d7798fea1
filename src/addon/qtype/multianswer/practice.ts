/*
 * Defines the practice version of a text with several small questions in it. Each "[[1]]" in the
 * text is replaced by a list or an input, depending on whether its part has options. Drawing and
 * marking share one check of a part, and the fields are named after the numbers in the text.
 */
import { drawInput, drawResult, drawSelect, share, withIcon } from '@core/question/practice/fields';
import { type PracticeQuestion, type PracticeResponse, addQuestionType } from '@core/question/practice/questions';
import { definePractice } from '@site/practice';

interface EmbeddedQuestion extends PracticeQuestion {
  /** By the numbers that the text has in "[[1]]". With options one is chosen, otherwise the answer is typed. */
  parts: { answer: string; options?: string[] }[];
}

const fieldOf = (index: number): string => `sub${index + 1}_answer`;

/**
 * A chosen answer is a number from 1: "2" in the example's second part takes options[1], which is
 * right. A typed one is compared without regard to case or outer spaces, so " Nucleus " is right.
 * An empty choice gives index -1 and is wrong.
 */
function isRight({ parts }: EmbeddedQuestion, index: number, response: PracticeResponse): boolean {
  const { answer, options } = parts[index];
  const given = response[fieldOf(index)] ?? '';

  return (
    (options ? options[Number(given) - 1] : given.trim().toLowerCase()) === (options ? answer : answer.toLowerCase())
  );
}

export default definePractice({
  setup() {
    addQuestionType<EmbeddedQuestion>('multianswer', {
      example: {
        type: 'multianswer',
        text: '<p>A cell has one [[1]], and it is about [[2]] long.</p>',
        parts: [
          { answer: 'nucleus' },
          { answer: 'a hundredth of a millimetre', options: ['a metre', 'a hundredth of a millimetre'] },
        ],
      },
      text: (question, view) =>
        question.text.replace(/\[\[(\d+)\]\]/g, (_, number) => {
          // "[[2]]" is the part at index 1. Each number in the text needs its part, as the check
          // reads it without a test.
          const index = Number(number) - 1;
          const right = isRight(question, index, view.response);
          const options = question.parts[index].options?.map((text, option): [string, string] => [
            String(option + 1),
            text,
          ]);
          const field = options
            ? drawSelect(view, fieldOf(index), options, Number(right))
            : drawInput(view, fieldOf(index), Number(right), 12);

          return `<label><span class="accesshide">Answer ${number}</span> ${withIcon(field, drawResult(view, fieldOf(index), right))}</label>`;
        }),
      // Spaces alone don't fill a field.
      isComplete: ({ parts }, response) => parts.every((_, index) => response[fieldOf(index)]?.trim()),
      grade: (question, response) => share(question.parts.map((_, index) => isRight(question, index, response))),
      rightAnswer: ({ parts }) => parts.map(({ answer }) => answer).join(', '),
    });
  },
});
