import { afterEach, expect, test, vi } from 'vitest';

import { openExternally, openWindow } from './external';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a window beside the application is watched only for those who wait for its end', async () => {
  vi.useFakeTimers();
  const opened = { closed: false, close: vi.fn(), location: { replace: vi.fn() } };
  vi.stubGlobal('window', { open: () => opened });
  await openExternally('https://elsewhere.example.org/');
  const gone = vi.fn();
  const { closed } = openWindow('https://elsewhere.example.org/');
  expect(vi.getTimerCount()).toBe(0);

  closed.subscribe(gone);
  vi.advanceTimersByTime(2000);
  expect(gone).not.toHaveBeenCalled();
  opened.closed = true;
  vi.advanceTimersByTime(2000);
  expect([gone.mock.calls.length, vi.getTimerCount()]).toEqual([1, 0]);
});
