/** The same number with the digits and the signs that every site reads: people type those of their language. */
export function toPlainDigits(text: string): string {
  return text
    .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 15))
    .replace(/٫/g, '.')
    .replace(/٬/g, '');
}
