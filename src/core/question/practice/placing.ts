/*
 * Builds the markup for questions whose items are put into places: a tray of items and one hidden
 * field per place, both numbered from 1.
 */
import { type PracticeQuestionView, attributes } from './questions';

/** The items that are put somewhere, in their tray. */
export function drawTray(
  items: string[],
  className: string,
  { readOnly }: PracticeQuestionView,
  infinite = false,
): string {
  const homes = items.map((item, index) => {
    const classes = `class="draghome group1 choice${index + 1} dragitemhomes${index + 1} ${infinite ? 'infinite' : ''}"`;

    // A picture carries the classes itself and text gets a span around it, so either way one
    // element is the item.
    return item.startsWith('<img ') ? item.replace('<img', `<img ${classes}`) : `<span ${classes}>${item}</span>`;
  });

  return `<div class="${className} ${readOnly ? 'readonly' : ''}"><div class="draggrouphomes1">${homes.join(' ')}</div></div>`;
}

/** The fields that say which item is in which place. */
export function drawPlaceFields({ name, response }: PracticeQuestionView, count: number): string {
  return Array.from({ length: count }, (_, index) => {
    const field = name(`p${index + 1}`);

    // Only the first colon of the name becomes an underscore in the id; a place without a response
    // gets an empty value.
    return `<input ${attributes({ type: 'hidden', id: field.replace(':', '_'), name: field, value: response[`p${index + 1}`] ?? '' })}>`;
  }).join('');
}
