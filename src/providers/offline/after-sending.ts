import { DestroyRef, inject } from '@angular/core';

import { CoreEventsProvider } from '../events';
import { CoreOfflineEvents } from './events';

/** Pieces of work that have waited follow one another more closely than this, in milliseconds. */
const PAUSE = 2000;

/**
 * For screens that show what is done and what is due: whatever the site takes may have changed that. `readAgain` is called
 * once for all that is sent together.
 *
 * @param followed The component whose work the screen follows anyway.
 */
export function afterSending(siteId: string, readAgain: () => unknown, followed?: string): void {
  let pause: ReturnType<typeof setTimeout> | undefined;
  const observer = inject(CoreEventsProvider).on(
    CoreOfflineEvents.SETTLED,
    ({ component }) => {
      if (component !== followed) {
        clearTimeout(pause);
        pause = setTimeout(readAgain, PAUSE);
      }
    },
    siteId,
  );
  inject(DestroyRef).onDestroy(() => {
    clearTimeout(pause);
    observer.off();
  });
}
