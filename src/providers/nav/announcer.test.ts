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
