/**
 * What somebody means by a number, as the site writes it: "1.5". People write decimal signs, groups and digits in the way
 * of their language, or in that of their keyboard.
 *
 * @returns Nothing for what is no number.
 */
export function readNumber(text: string, language: string): string | undefined {
  const { group, decimal } = signsOf(language);
  const plain = text
    .replace(/[\s\u200e\u200f'’]/g, '')
    .replace(/[\u0660-\u0669]/g, (digit) => String(digit.charCodeAt(0) - 0x660))
    .replace(/[\u06f0-\u06f9]/g, (digit) => String(digit.charCodeAt(0) - 0x6f0))
    .replace(/\u066b/g, decimal)
    .replace(/\u066c/g, group)
    .replace(/^\u2212/, '-');
  const isGrouped = new RegExp(`^[-+]?\\d{1,3}(\\${group}\\d{3})+(\\${decimal}\\d+)?$`).test(plain);
  const number = (isGrouped ? plain.replaceAll(group, '') : plain).replace(/[.,]/, '.').replace(/^\+/, '');

  return /^-?(\d+(\.\d+)?|\.\d+)$/.test(number) ? number : undefined;
}

/** The same for its reader. Nothing is rounded. */
export function writeNumber(number: string, language: string): string {
  return readNumber(number, 'en') === number ? number.replace('.', signsOf(language).decimal) : number;
}

function signsOf(language: string): { group: string; decimal: string } {
  // What is typed has the digits of the site's texts, and so its signs.
  const parts = new Intl.NumberFormat(`${language}-u-nu-latn`).formatToParts(-12345.6);
  const find = (type: string): string => parts.find((part) => part.type === type)?.value ?? '';
  const decimal = find('decimal') === ',' ? ',' : '.';

  return { decimal, group: decimal === ',' ? '.' : ',' };
}
