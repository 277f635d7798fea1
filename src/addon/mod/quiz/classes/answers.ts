import type { CoreQuestionAnswers, CoreQuestionSequenceCheck } from '@core/question/server';

const CHECK = /:sequencecheck$/;
/** Behind what a question's names begin with: when the answer was given, in milliseconds on the site's clock. */
const TIME = ':answered';

/** The fields of each question in a form, by what their names begin with. */
export function groupByQuestion(answers: CoreQuestionAnswers): Map<string, CoreQuestionAnswers> {
  const names = Object.keys(answers);
  const prefixes = names.filter((name) => CHECK.test(name)).map((name) => name.replace(CHECK, ''));

  return new Map(
    prefixes.map((prefix) => [
      prefix,
      Object.fromEntries(names.filter((name) => name.startsWith(prefix)).map((name) => [name, answers[name]])),
    ]),
  );
}

/** The position in its attempt of the question to which a field or a button belongs. */
export function slotOf(name: string): number {
  return Number(/:(\d+)_/.exec(name)?.[1]);
}

export function answeredAt(prefix: string, answers: CoreQuestionAnswers): number {
  return Number(answers[prefix + TIME] ?? 0);
}

/** When the last of them was given. */
export function lastAnsweredAt(answers: CoreQuestionAnswers): number {
  return Math.max(0, ...[...groupByQuestion(answers).keys()].map((prefix) => answeredAt(prefix, answers)));
}

export function withTime(prefix: string, answers: CoreQuestionAnswers, time: number): CoreQuestionAnswers {
  return { ...answers, [prefix + TIME]: String(Math.floor(time)) };
}

/** The newer answer to each question. */
export function mergeAnswers(first: CoreQuestionAnswers, second: CoreQuestionAnswers): CoreQuestionAnswers {
  const merged = groupByQuestion(first);
  for (const [prefix, answers] of groupByQuestion(second)) {
    if (answeredAt(prefix, answers) >= answeredAt(prefix, merged.get(prefix) ?? {})) {
      merged.set(prefix, answers);
    }
  }

  return Object.assign({}, ...merged.values());
}

/** What is left when these answers have reached the site. */
export function withoutSent(answers: CoreQuestionAnswers, sent: CoreQuestionAnswers): CoreQuestionAnswers {
  const groups = [...groupByQuestion(answers)].filter(
    ([prefix, group]) => !(prefix + TIME in sent) || answeredAt(prefix, group) > answeredAt(prefix, sent),
  );

  return Object.assign({}, ...groups.map(([, group]) => group));
}

/**
 * What is still worth sending after the attempt went on elsewhere: answers that are newer than the site's, with the
 * sequence checks that it expects now.
 */
export function refreshAnswers(
  answers: CoreQuestionAnswers,
  questions: { answered?: number; sequencecheck?: CoreQuestionSequenceCheck }[],
): CoreQuestionAnswers {
  const groups = [...groupByQuestion(answers)].flatMap(([prefix, group]) => {
    const question = questions.find(({ sequencecheck }) => sequencecheck?.name.replace(CHECK, '') === prefix);

    return question && answeredAt(prefix, group) > (question.answered ?? 0)
      ? [{ ...group, [question.sequencecheck!.name]: question.sequencecheck!.value }]
      : [];
  });

  return Object.assign({}, ...groups);
}

/**
 * Whether a question has gone on since a button of it was pressed: then that has arrived.
 *
 * @param outdated The sequence check that an answer from here has outdated before, without the button.
 */
export function hasGoneOn(
  button: string,
  answers: CoreQuestionAnswers,
  questions: { sequencecheck?: CoreQuestionSequenceCheck }[],
  outdated?: string,
): boolean {
  return questions.some(
    ({ sequencecheck: check }) =>
      check &&
      button.startsWith(check.name.replace(CHECK, '')) &&
      ![check.value, outdated].includes(answers[check.name]),
  );
}

/** Not what the site and the application note beside an answer. */
function isContent(name: string): boolean {
  return !/:[a-z]+$/.test(name) && !name.endsWith('-seen');
}

/** What the user has written. Choices and numbers have no words of their own. */
export function textOf(answers: CoreQuestionAnswers): string {
  return Object.entries(answers)
    .filter(([name, value]) => isContent(name) && /\p{L}/u.test(value))
    .map(([, value]) => value)
    .join('\n\n');
}

/** Of how many questions the answer is among them. Texts that were only read have none. */
export function countAnswers(answers: CoreQuestionAnswers): number {
  return [...groupByQuestion(answers).values()].filter((group) => Object.keys(group).some(isContent)).length;
}

/** Whether two forms say the same of a question. An empty field and a missing one do. */
export function isSameAnswer(first: CoreQuestionAnswers, second: CoreQuestionAnswers): boolean {
  return [...new Set([...Object.keys(first), ...Object.keys(second)])]
    .filter(isContent)
    .every((name) => (first[name] ?? '') === (second[name] ?? ''));
}
