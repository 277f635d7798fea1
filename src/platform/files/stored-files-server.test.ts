import { afterEach, expect, it, vi } from 'vitest';

import { createServices } from '../../testing/services';
import { StoredFilesServer } from './stored-files-server';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it.each([
  [true, 0],
  [false, 5000],
])('pictures wait for no host that is silent (with a worker: %s)', async (isThere, patience) => {
  vi.useFakeTimers();
  const serviceWorker = Object.assign(new EventTarget(), {
    controller: isThere ? {} : null,
    register: () => new Promise(() => undefined),
  });
  vi.stubGlobal('navigator', { serviceWorker });
  vi.stubGlobal('document', { baseURI: 'https://app.example.org/' });
  const server = createServices([StoredFilesServer]).get(StoredFilesServer);

  const told = vi.fn();
  void server.ready().then(told);
  await vi.advanceTimersByTimeAsync(patience);
  expect(told).toHaveBeenCalledWith(isThere);
});
