/*
 * Defines the practice version of the essay, whose answer is markup in the editor format and plain
 * text in the others. While it is open it is drawn as a box with a format field, and afterwards as
 * finished text. It gets no grade.
 */
import {
  type PracticeQuestion,
  type PracticeQuestionView,
  addQuestionType,
  attributes,
  escapeText,
} from '@core/question/practice/questions';
import { definePractice } from '@site/practice';

interface EssayQuestion extends PracticeQuestion {
  format?: 'editor' | 'plain' | 'monospaced';
  takesFiles?: boolean;
}

export default definePractice({
  setup() {
    addQuestionType<EssayQuestion>('essay', {
      example: { type: 'essay', text: '<p>Why do cells stay small? Two sentences will do.</p>' },
      controls,
      // Tags alone are no answer: "<p> </p>" leaves only a space, which is trimmed away.
      isAnswered: ({ answer = '' }) => !!answer.replace(/<[^>]+>/g, '').trim(),
      // A teacher does.
      grade: () => undefined,
    });
  },
});

function controls(
  { format = 'editor', takesFiles }: EssayQuestion,
  { name, response, readOnly }: PracticeQuestionView,
): string {
  const { answer = '' } = response;
  const files = takesFiles ? '<div class="attachments"></div>' : '';
  if (readOnly) {
    // Escaping comes first, or the line breaks put in here would be escaped too.
    const shown = format === 'editor' ? answer : escapeText(answer).replaceAll('\n', '<br>');

    return `<div class="answer"><div class="response ${format}">${shown}</div></div>${files}`;
  }

  return `<div class="answer"><textarea ${attributes({ name: name('answer'), class: format })}>${escapeText(answer)}</textarea>
    <input ${attributes({ type: 'hidden', name: name('answerformat'), value: format === 'editor' ? 1 : 2 })}></div>${files}`;
}
