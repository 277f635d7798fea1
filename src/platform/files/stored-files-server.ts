import { Injectable, NgZone, inject } from '@angular/core';

import { isDevice } from '../environment';
import { untilLineIsFree } from '../line';

/** A browser that never lets the worker take over must not keep pictures waiting. */
const PATIENCE_MS = 5000;

/**
 * The service worker that answers the addresses of stored files, and that opens the application without a connection.
 * Devices do without it.
 */
@Injectable({ providedIn: 'root' })
export class StoredFilesServer {
  private readonly zone = inject(NgZone);
  private started?: Promise<boolean>;

  /** Starts it when the page has nothing better to do, so that the first screen comes first. */
  startLater(): void {
    this.zone.runOutsideAngular(() => {
      const idle = globalThis.requestIdleCallback ?? ((work: () => void): unknown => setTimeout(work, 1000));
      idle(() => void untilLineIsFree().then(() => this.ready()), { timeout: 10000 });
    });
  }

  /** Resolves with whether the addresses of stored files can be loaded. */
  async ready(): Promise<boolean> {
    this.started ??= isDevice() ? Promise.resolve(true) : this.zone.runOutsideAngular(() => this.start());

    // On a slow connection it takes over later than anybody wants to wait.
    return (await this.started) || !!globalThis.navigator?.serviceWorker?.controller;
  }

  private async start(): Promise<boolean> {
    const workers = globalThis.navigator?.serviceWorker;
    if (!workers) {
      return false;
    }

    return new Promise((resolve) => {
      const finish = (): void => resolve(!!workers.controller);
      workers.addEventListener('controllerchange', finish, { once: true });
      setTimeout(finish, PATIENCE_MS);
      if (workers.controller) {
        finish();
      }

      // Takes as long as the host is silent: a browser that looks for a newer worker there does nothing else meanwhile.
      workers.register(new URL('service-worker.js', document.baseURI), { updateViaCache: 'none' }).then(
        // After a reload past the cache the worker is there, yet leaves the page alone until it is told.
        () => void workers.ready.then(({ active }) => active?.postMessage({ build: buildOfPage() })),
        () => {
          this.started = undefined;
          finish();
        },
      );
    });
  }
}

/** The worker can't know it of a page that was opened without it, at a first visit or past the cache. */
function buildOfPage(): string {
  return document.querySelector<HTMLMetaElement>('meta[name="build"]')?.content ?? '';
}
