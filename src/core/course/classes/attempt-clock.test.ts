import { DestroyRef, Injector, NgZone, runInInjectionContext } from '@angular/core';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

import { CoreCourseAttemptClock } from './attempt-clock';

const SECOND = 1000;

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it('neither an answer that was long on its way nor a new setting of the device changes the time left', () => {
  const zone = { run: (work: () => void) => work(), runOutsideAngular: (work: () => void) => work() };
  const injector = Injector.create({
    providers: [
      { provide: DestroyRef, useValue: { onDestroy: () => undefined } },
      { provide: NgZone, useValue: zone },
    ],
  });
  const clock = runInInjectionContext(injector, () => new CoreCourseAttemptClock(() => true, vi.fn()));
  const start = Date.now();
  const answer = (timenow: number): void => clock.take({ timenow, endtime: 0 });

  answer(start);
  vi.advanceTimersByTime(40 * SECOND);
  // The site gave it half a minute ago.
  answer(start + 10 * SECOND);
  expect(clock.now()).toBe(start + 40 * SECOND);

  vi.setSystemTime(start + 3600 * SECOND);
  answer(start + 40 * SECOND);
  expect(clock.now()).toBe(start + 40 * SECOND);
  clock.stop();
});
