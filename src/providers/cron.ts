import { Injectable } from '@angular/core';

import { CoreDelegate, type CoreDelegateHandler } from './delegate';

/** A task that runs in the background from time to time. */
export interface CoreCronHandler extends CoreDelegateHandler {
  /** Least time between two runs, in milliseconds; an hour unless given. */
  interval?: number;
  /** Whether it needs a connection. On unless switched off. */
  usesNetwork?: boolean;
  /** Whether it sends the user's offline work, which may wait for Wi-Fi and can also be started by hand. */
  isSync?: boolean;
  /**
   * @param siteId The site to treat; every stored one unless given.
   * @param force The user has asked for it: what was done a moment ago is done again.
   */
  execute(siteId?: string, force?: boolean): Promise<unknown>;
}

/** Runs the periodic background tasks that features register. */
@Injectable({ providedIn: 'root' })
export class CoreCronDelegate extends CoreDelegate<CoreCronHandler> {
  /**
   * Sends the offline work of a site now, whatever the Wi-Fi setting says. Rejects with the first error once every
   * feature has been given its turn.
   */
  async forceSyncExecution(siteId?: string): Promise<void> {
    const tasks = Object.values(this.getEnabledHandlers()).filter((handler) => handler.isSync);
    const failed = (await Promise.allSettled(tasks.map((task) => task.execute(siteId, true)))).find(
      (result) => result.status === 'rejected',
    );

    if (failed) {
      throw failed.reason;
    }
  }
}
