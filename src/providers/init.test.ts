import { expect, it, vi } from 'vitest';

import { createServices } from '../testing/services';
import { CoreInitDelegate } from './init';

it('starts processes by priority, lets blocking ones hold back the rest, and always gets ready', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const init = createServices().get(CoreInitDelegate);
  const started: string[] = [];
  const finish: Record<string, (value?: unknown) => void> = {};
  const register = (name: string, priority: number, blocking: boolean): void =>
    init.registerProcess({
      name,
      priority,
      blocking,
      load: () => (started.push(name), new Promise((resolve) => (finish[name] = resolve))),
    });
  register('feature', 100, false);
  register('session', 300, false);
  register('data', 400, true);
  init.registerProcess({
    name: 'broken',
    priority: 500,
    blocking: true,
    load: () => {
      throw new Error('broken');
    },
  });

  void init.executeInitProcesses();
  await vi.waitFor(() => expect(started).toEqual(['data']));
  finish['data']();
  await vi.waitFor(() => expect(started).toEqual(['data', 'session', 'feature']));

  finish['feature']();
  await new Promise((resolve) => setTimeout(resolve));
  expect(init.isReady(), 'the session is still on its way').toBe(false);
  finish['session']();
  await init.ready();
  expect(init.isReady()).toBe(true);
});
