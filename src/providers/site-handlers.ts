import { Injectable } from '@angular/core';

import type { CoreDelegateHandler } from './delegate';

/** Gives what the device knows of a site's handlers for one delegate. It never waits for the site. */
export type CoreSiteHandlersSource = (siteId: string, delegate: string) => Promise<CoreDelegateHandler[]>;

/**
 * Handlers that a site brings itself, by the name of the delegate that they are for. Each delegate asks here whenever it
 * works out what the current site has, so that nothing looks unsupported at first, and no other part of it knows where
 * they come from. Whoever has others triggers `CoreEventsProvider.SITE_PLUGINS_LOADED`.
 */
@Injectable({ providedIn: 'root' })
export class CoreSiteHandlersProvider {
  private source: CoreSiteHandlersSource = async () => [];

  useSource(source: CoreSiteHandlersSource): void {
    this.source = source;
  }

  /** What the application has itself goes on without them. */
  getHandlers(siteId: string, delegate: string): Promise<CoreDelegateHandler[]> {
    return this.source(siteId, delegate).catch(() => []);
  }
}
