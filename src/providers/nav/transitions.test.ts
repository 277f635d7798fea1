// @vitest-environment jsdom
import { expect, it } from 'vitest';

import { CorePageTransition, type CoreTransitionOptions } from './transitions';

/** A page that only notes how it is moved. */
function createPage(moves: Record<string, string>, name: string): HTMLElement {
  const page = document.createElement('div');
  page.innerHTML =
    '<ion-header><button class="core-back-button"><span class="core-back-button-text"></span></button></ion-header>';
  const parts = {
    [name]: page,
    [`${name} button`]: page.querySelector('button')!,
    [`${name} text`]: page.querySelector('span')!,
  };

  for (const [part, element] of Object.entries(parts)) {
    element.animate = (frames, options) => {
      const { duration } = options as KeyframeAnimationOptions;
      const [from, to] = (frames as Record<string, string>[]).map(({ transform, opacity }) =>
        [transform?.slice('translateX('.length, -1), opacity].filter((value) => value !== undefined).join(' '),
      );
      moves[part] = `${from} → ${to}, ${duration} ms`;

      return { finished: Promise.resolve(), cancel: () => undefined } as unknown as Animation;
    };
  }

  return page;
}

it.each<[string, 'ltr' | 'rtl', boolean, CoreTransitionOptions, Record<string, string>]>([
  [
    'a pushed page',
    'ltr',
    true,
    {},
    {
      entering: '99.5% 1 → 0% 1, 500 ms',
      'entering button': '0.01 → 1, 500 ms',
      'entering text': '100px → 0px, 500 ms',
      leaving: '0% 1 → -33% 0.8, 500 ms',
      'leaving button': '0.99 → 0, 500 ms',
    },
  ],
  [
    'a page without a way back, at its own pace',
    'ltr',
    false,
    { duration: 100 },
    {
      entering: '99.5% 1 → 0% 1, 100 ms',
      leaving: '0% 1 → -33% 0.8, 100 ms',
      'leaving button': '0.99 → 0, 100 ms',
    },
  ],
  [
    'going back from right to left',
    'rtl',
    true,
    { direction: 'back' },
    {
      entering: '33% 0.8 → 0% 1, 500 ms',
      'entering button': '0.01 → 1, 500 ms',
      leaving: '0% 1 → -100% 1, 500 ms',
      'leaving button': '0.99 → 0, 500 ms',
      'leaving text': '0px → -300px, 500 ms',
    },
  ],
])('%s moves with its back button', async (_name, dir, canGoBack, options, expected) => {
  const moves: Record<string, string> = {};
  document.documentElement.dir = dir;
  await new CorePageTransition(
    { entering: createPage(moves, 'entering'), leaving: createPage(moves, 'leaving'), canGoBack },
    options,
  ).play();

  expect(moves).toEqual(expected);
});
