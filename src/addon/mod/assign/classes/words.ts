import { toPlainText } from '@providers/utils/html';

/** A language for both sides: the site must come to the same number as the device. */
const segmenter = new Intl.Segmenter('en', { granularity: 'word' });

/** The number of words of a text, which may be markup. Languages without spaces have words too. */
export function countWords(text: string): number {
  return Array.from(segmenter.segment(toPlainText(text))).filter(({ isWordLike }) => isWordLike).length;
}
