import { toPlainDigits } from './digits';

/**
 * Reads a number as people write it: with the digits of their language, and with a point or a comma. Only where three
 * digits follow may the sign stand between thousands, as the language has it.
 *
 * @returns The number as every site reads it, "-1.50", with nothing rounded. Nothing when the text is no number.
 */
export function readNumber(text: string, locale: string): string | undefined {
  const group = new Intl.NumberFormat(locale).formatToParts(1234567).find(({ type }) => type === 'group')?.value;
  const digits = toPlainDigits(text.trim());
  const whole = /^-?[1-9]\d{0,2}(\D\d{3})+(\D|$)/.test(digits)
    ? digits.replace(/(?<=\d)\D(?=\d{3}(\D|$))/g, (sign) => (sign === group ? '' : sign))
    : digits;
  const plain = whole.replace(',', '.').replace(/\.$/, '');

  return /^-?(\d+(\.\d+)?|\.\d+)$/.test(plain) ? plain : undefined;
}

/** The same for its reader, with the decimal sign of the language. */
export function writeNumber(number: string, locale: string): string {
  const sign = new Intl.NumberFormat(locale).formatToParts(1.5).find(({ type }) => type === 'decimal')?.value ?? '.';

  return /^-?\d*\.?\d+$/.test(number) ? number.replace('.', sign) : number;
}
