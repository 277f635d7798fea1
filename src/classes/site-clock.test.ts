/*
 * Checks how the site's time is worked out from the device's clock. Advancing the fake timers
 * moves `Date.now()` and `performance.now()` together, while `setSystemTime` moves only the first,
 * which the clock takes for a new setting.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

import { CoreSiteClock } from './site-clock';

const SECOND = 1000;

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it('neither a slow answer nor a new setting of the device changes what time it is at the site', () => {
  const clock = new CoreSiteClock();
  const start = Date.now();
  clock.adjustTo(start, start);

  // The site gave its answer half a minute ago.
  vi.advanceTimersByTime(40 * SECOND);
  // The error may lie between -5 and 30 seconds, so the known 0 stays.
  clock.adjustTo(start + 10 * SECOND, start + 5 * SECOND);
  expect(clock.now()).toBe(start + 40 * SECOND);

  vi.setSystemTime(start + 3600 * SECOND);
  clock.adjustTo(start + 40 * SECOND, Date.now());
  expect(clock.now()).toBe(start + 40 * SECOND);
  // The error is now 3560 seconds, which rounds to 59 minutes.
  expect(clock.toDevice(start)).toBe(start + 3540 * SECOND);
});

it('a clock that is put right without a connection moves nothing, and sleep does', () => {
  const clock = new CoreSiteClock();
  const start = clock.now();
  for (const setting of [3600, -7200]) {
    vi.setSystemTime(Date.now() + setting * SECOND);
    vi.advanceTimersByTime(SECOND);
    expect(clock.now() - start).toBeLessThan(3 * SECOND);
  }
  expect(clock.now()).toBe(start + 2 * SECOND);

  // A device that sleeps shows nothing.
  vi.stubGlobal('document', { hidden: true });
  // While hidden, a jump forward counts as time that has passed, so the error stays.
  vi.setSystemTime(Date.now() + 600 * SECOND);
  expect(clock.now()).toBe(start + 602 * SECOND);
  vi.unstubAllGlobals();
});

it('a clock that was set back while the application was closed repeats no time', () => {
  const corrected = vi.fn();
  const clock = new CoreSiteClock(3600 * SECOND, corrected);
  const lastAnswer = Date.now() - 60 * SECOND;
  // The clock is 3540 seconds short of the last answer, so the error shrinks from 3600 to 60.
  clock.ensureNotBefore(lastAnswer);
  expect(clock.now()).toBe(lastAnswer);
  expect(corrected).toHaveBeenCalledWith(60 * SECOND);

  clock.ensureNotBefore(lastAnswer - SECOND);
  expect(clock.now()).toBe(lastAnswer);
});
