import { Injectable, NgZone, inject } from '@angular/core';

import { isDevice } from '../environment';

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
      idle(() => void this.ready(), { timeout: 10000 });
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

    const controlled = new Promise<boolean>((resolve) => {
      if (workers.controller) {
        resolve(true);
      }
      workers.addEventListener('controllerchange', () => resolve(true), { once: true });
      setTimeout(() => resolve(!!workers.controller), PATIENCE_MS);
    });

    try {
      const registration = await workers.register(new URL('service-worker.js', document.baseURI), {
        updateViaCache: 'none',
      });
      // After a reload past the cache the worker is there, yet leaves the page alone until it is told.
      if (!workers.controller) {
        registration.active?.postMessage('claim');
      }
    } catch {
      this.started = undefined;

      return !!workers.controller;
    }

    return controlled;
  }
}
