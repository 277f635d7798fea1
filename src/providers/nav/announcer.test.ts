// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';

import { createServices } from '../../testing/services';
import { CoreAnnouncer } from './announcer';

test('what is still out of sight gets the focus as soon as it can take it', async () => {
  const heading = document.body.appendChild(document.createElement('h1'));
  heading.getClientRects = () => [{}] as unknown as DOMRectList;
  heading.scrollIntoView = () => undefined;
  // A browser does nothing else while the page is invisible.
  const focus = vi.spyOn(heading, 'focus');
  for (let frame = 0; frame < 4; frame++) {
    focus.mockImplementationOnce(() => undefined);
  }

  await createServices([CoreAnnouncer])
    .get(CoreAnnouncer)
    .moveFocusTo(() => heading);
  expect(document.activeElement).toBe(heading);
  heading.blur();
  expect(heading.hasAttribute('tabindex')).toBe(false);
});

test.each([
  ['whoever has turned the wheel gets the focus, and the screen stays', 'div', false],
  ['the wheel moves nothing under a loading dialog, so the screen follows the focus', 'ion-loading', true],
])('%s', async (_, dialog, isFollowed) => {
  const heading = document.body.appendChild(document.createElement('h1'));
  heading.getClientRects = () => [{}] as unknown as DOMRectList;
  heading.scrollIntoView = vi.fn();
  let target: HTMLElement | undefined;
  const move = createServices([CoreAnnouncer])
    .get(CoreAnnouncer)
    .moveFocusTo(() => target);
  const above = document.body.appendChild(document.createElement(dialog));
  dispatchEvent(new Event('wheel'));
  above.remove();
  target = heading;

  await move;
  expect(document.activeElement).toBe(heading);
  expect(heading.scrollIntoView).toHaveBeenCalledTimes(Number(isFollowed));
});

test.each([
  ['whoever types on before the field is there still gets into it', 'a', true],
  ['whoever leaves by keyboard is not fetched back', 'Tab', false],
])('%s', async (_, key, isMoved) => {
  const field = document.body.appendChild(document.createElement('textarea'));
  field.getClientRects = () => [{}] as unknown as DOMRectList;
  field.scrollIntoView = () => undefined;
  let target: HTMLElement | undefined;
  const move = createServices([CoreAnnouncer])
    .get(CoreAnnouncer)
    .moveFocusTo(() => target);
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  target = field;

  await move;
  expect(document.activeElement === field).toBe(isMoved);
});
