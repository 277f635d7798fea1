/** The answers to each criterion, by its number. */
export type AddonModWorkshopAnswers = Record<number, Record<string, any>>;

/** The site knows each answer by the number of its criterion, as in "grade_0". */
export function answersOf(data: Record<string, any>): AddonModWorkshopAnswers {
  const answers: AddonModWorkshopAnswers = {};
  for (const [name, answer] of Object.entries(data)) {
    const place = name.lastIndexOf('_');
    (answers[Number(name.slice(place + 1))] ??= {})[name.slice(0, place)] = answer;
  }

  return answers;
}

export function toData(answers: AddonModWorkshopAnswers): Record<string, any> {
  return Object.fromEntries(
    Object.entries(answers).flatMap(([number, criterion]) =>
      Object.entries(criterion).map(([name, answer]) => [`${name}_${number}`, answer]),
    ),
  );
}
