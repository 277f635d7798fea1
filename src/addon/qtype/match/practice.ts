/*
 * Defines the practice version of the matching question as a table with an item and a list of
 * answers in each row. A response holds the number of the chosen answer under "sub0", "sub1" and
 * so on. That number refers to the sorted list of answers, which is built again for drawing and
 * for marking and so has to come out the same each time.
 */
import { drawSelect, share } from '@core/question/practice/fields';
import { type PracticeQuestion, addQuestionType } from '@core/question/practice/questions';
import { definePractice } from '@site/practice';

interface MatchQuestion extends PracticeQuestion {
  /** Markup, with the answer that belongs to it. */
  pairs: [item: string, answer: string][];
}

/**
 * An answer that belongs to several items is offered once. Sorting keeps the order of the pairs
 * from giving the solution away: in the example "Keeps the plans" comes second, so "2" is right
 * for the first item.
 */
const answersOf = ({ pairs }: MatchQuestion): string[] => [...new Set(pairs.map(([, answer]) => answer))].sort();
/**
 * With nothing chosen Number('') is 0, the index is -1 and the answer undefined, which equals no
 * text.
 */
const isRight = (question: MatchQuestion, index: number, value = ''): boolean =>
  answersOf(question)[Number(value) - 1] === question.pairs[index][1];

export default definePractice({
  setup() {
    addQuestionType<MatchQuestion>('match', {
      example: {
        type: 'match',
        text: '<p>What does each part of a cell do?</p>',
        pairs: [
          ['The <b>nucleus</b>', 'Keeps the plans'],
          ['The mitochondrion', 'Makes energy usable'],
          ['The membrane', 'Decides what comes in'],
        ],
      },
      controls: (question, view) => {
        const options = answersOf(question).map((text, index): [string, string] => [String(index + 1), text]);
        const rows = question.pairs.map(([item], index) => {
          const field = `sub${index}`;
          // Serves as the id of the list too, so that the label can point to it.
          const id = view.name(field);
          const select = drawSelect(view, field, options, Number(isRight(question, index, view.response[field])), {
            id,
          });

          return `<tr><td class="text">${item}</td><td class="control"><label for="${id}">Answer ${index + 1}</label> ${select}</td></tr>`;
        });

        return `<table class="answer">${rows.join('')}</table>`;
      },
      isComplete: ({ pairs }, response) => pairs.every((_, index) => response[`sub${index}`]),
      grade: (question, response) =>
        share(question.pairs.map((_, index) => isRight(question, index, response[`sub${index}`]))),
      // The items are markup, and this is plain text, so their tags are taken out.
      rightAnswer: ({ pairs }) =>
        pairs.map(([item, answer]) => `${item.replace(/<[^>]+>/g, '')} → ${answer}`).join(', '),
    });
  },
});
