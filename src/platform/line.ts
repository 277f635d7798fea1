const WAITING = 'calvenor-waiting';
const LONGEST_MS = 60000;
const PAUSE_MS = 250;

/**
 * While this work goes on, the service worker fetches nothing: on a slow line the user would wait for that, too.
 *
 * @param longestMs After this time it goes on all the same, since silence needs no line.
 */
export function takeLine<T>(work: Promise<T>, longestMs = LONGEST_MS): Promise<T> {
  const wait = async (): Promise<void> => {
    let timer: ReturnType<typeof setTimeout>;
    const enough = new Promise((resolve) => (timer = setTimeout(resolve, longestMs)));
    await Promise.race([work, enough]).catch(() => undefined);
    clearTimeout(timer!);
  };
  // A page that is closing gets no lock.
  globalThis.navigator?.locks?.request(WAITING, { mode: 'shared' }, wait).catch(() => undefined);

  return work;
}

/**
 * Resolves when no page waits for anything.
 *
 * @param latest The time at which it resolves in any case, as `Date.now()` gives it.
 */
export async function untilLineIsFree(latest = Infinity): Promise<void> {
  while (
    Date.now() < latest &&
    (await globalThis.navigator?.locks?.query())?.held?.some(({ name }) => name === WAITING)
  ) {
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  }
}
