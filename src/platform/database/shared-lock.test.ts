import { afterEach, expect, it, vi } from 'vitest';

import { CoreConfigProvider } from '@providers/config';

import { MemoryDatabases } from '../../testing/memory-databases';
import { MemoryLocks } from '../../testing/memory-locks';
import { createServices } from '../../testing/services';
import { lockWithDatabases } from './shared-lock';
import type { WebDatabases } from './web-databases';

afterEach(() => vi.unstubAllGlobals());

it('gives a lock to the tab that takes over the databases, and to nobody else before the work is done', async () => {
  vi.stubGlobal('navigator', { locks: new MemoryLocks() });
  const [first, second] = [new MemoryDatabases(), new MemoryDatabases()] as unknown as WebDatabases[];
  const steps: string[] = [];
  let finish!: () => void;
  const work = lockWithDatabases(first, 'downloads', () => new Promise<void>((resolve) => (finish = resolve)));
  const other = lockWithDatabases(second, 'downloads', async () => void steps.push('second'));
  await new Promise((resolve) => setTimeout(resolve));
  expect(steps).toEqual([]);

  first.state.next('elsewhere');
  await other;
  expect(steps).toEqual(['second']);
  finish();
  await work;
});

it('loses none of several changes of a setting that are made at once', async () => {
  const config = createServices().get(CoreConfigProvider);
  await Promise.all([...'abc'].map((sign) => config.change('signs', '', (text) => text + sign)));
  expect([...(await config.get<string>('signs'))].sort().join('')).toBe('abc');
});
