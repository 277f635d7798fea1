import { toPlainDigits } from '@classes/digits';

/**
 * Reads a grade as people write it: with the digits of their language, and with a point or a comma. Only where three
 * digits follow may the sign stand between thousands, as the language has it.
 *
 * @returns Nothing when the text is no number.
 */
export function readGrade(text: string, locale: string): number | undefined {
  const group = new Intl.NumberFormat(locale).formatToParts(1234567).find(({ type }) => type === 'group')?.value;
  const digits = toPlainDigits(text.trim());
  const whole = /^[1-9]\d{0,2}(\D\d{3})+(\D|$)/.test(digits)
    ? digits.replace(/\D(?=\d{3}(\D|$))/g, (sign) => (sign === group ? '' : sign))
    : digits;
  const plain = whole.replace(',', '.');

  return /^(\d+\.?\d*|\.\d+)$/.test(plain) ? Number(plain) : undefined;
}

/** A grade as it stands in its field. */
export function writeGrade(grade: number | null, locale: string): string {
  return grade === null
    ? ''
    : new Intl.NumberFormat(locale, { maximumFractionDigits: 5, useGrouping: false }).format(grade);
}
