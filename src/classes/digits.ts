/** The same number with the digits and the signs that every site reads: people type those of their language. */
export function toPlainDigits(text: string): string {
  return (
    text
      // Marks of the direction can't be seen. The other sign stands between thousands.
      .replace(/[\u200e\u200f\u061c٬]/g, '')
      .replace(/[٠-٩۰-۹０-９]/g, (digit) => String(digit.charCodeAt(0) & 15))
      .replace(/[٫．]/g, '.')
      .replace(/[،，]/g, ',')
      // Formulas and word processors have other signs for a minus. Between figures they mean something else.
      .replace(/(^\s*|\de)[\u2010-\u2013\u2212\uff0d]/gi, '$1-')
  );
}
