import { readNumber } from '@classes/numbers';

/** Reads a grade as people write it. Nothing when the text is no grade. */
export function readGrade(text: string, locale: string): number | undefined {
  const number = readNumber(text, locale);

  return number === undefined || number.startsWith('-') ? undefined : Number(number);
}

/** A grade as it stands in its field. */
export function writeGrade(grade: number | null, locale: string): string {
  return grade === null
    ? ''
    : new Intl.NumberFormat(locale, { maximumFractionDigits: 5, useGrouping: false }).format(grade);
}
