// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

import { watchTaps } from './taps';

const end = new AbortController();
/**
 * One shared object, so that the test can change the state after the stub is in place.
 */
const activation = { isActive: false };

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('navigator', { userActivation: activation });
});
afterEach(() => {
  end.abort();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('takes only the first tap in the application for one in the frame, and knows the others apart', () => {
  const mayBeTapped = watchTaps(end.signal);
  const tapInApplication = (): unknown => dispatchEvent(new Event('pointerdown'));
  // This no comes before any guessing, so the single uncertain yes is still left for later.
  expect(mayBeTapped()).toBe(false);

  activation.isActive = true;
  tapInApplication();
  expect(mayBeTapped()).toBe(true);
  for (let i = 0; i < 3; i++) {
    vi.advanceTimersByTime(10000);
    tapInApplication();
    vi.advanceTimersByTime(1000);
    // The last own tap is 1000 ms old, less than the 5000 that give certainty, and the guess is
    // used up.
    expect(mayBeTapped()).toBe(false);
  }

  vi.advanceTimersByTime(10000);
  // Now 11000 ms have passed since that tap, so the activation can't stem from it.
  expect(mayBeTapped()).toBe(true);
});
