import { toPlainText } from '@providers/utils/html';

/** Whether a text that was edited says and shows nothing. */
export function isEmptyMarkup(html: string | undefined): boolean {
  return !toPlainText(html ?? '').trim() && !/<(img|video|audio|iframe)\b/i.test(html ?? '');
}
