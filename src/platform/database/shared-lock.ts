import { filter, firstValueFrom, race } from 'rxjs';

import type { WebDatabases } from './web-databases';

/**
 * A lock of the browser for work that needs the databases. When another tab takes them over, that tab gets the lock, too:
 * the rest of the work waits for the databases, and the other tab would wait for the work.
 */
export async function lockWithDatabases<T>(
  databases: WebDatabases,
  name: string,
  work: (lock: Lock | null) => Promise<T>,
  options: LockOptions = {},
): Promise<T> {
  const lost = databases.state.pipe(filter((state) => state === 'elsewhere' || state === 'silent'));
  let done!: Promise<T>;
  await navigator.locks.request(name, options, async (lock) => {
    done = work(lock);
    await firstValueFrom(
      race(
        done.catch(() => undefined),
        lost,
      ),
    );
  });

  return done;
}
