import { DestroyRef, Injectable, inject } from '@angular/core';

import type { CoreDelegateHandler } from './delegate';
import { CoreEventsProvider } from './events';
import { CoreSitesProvider } from './sites';

/** Gives the handlers of a site for one delegate, as far as the device knows them. It never waits for the site. */
export type CoreSiteHandlersSource = (siteId: string, delegate: string) => Promise<CoreDelegateHandler[]>;

/**
 * Gives delegates the handlers that come from a site's plugins. Delegates ask for them whenever they find out what the
 * current site offers, so that nothing looks unsupported at first. When there are new ones,
 * `CoreEventsProvider.SITE_PLUGINS_LOADED` is triggered.
 */
@Injectable({ providedIn: 'root' })
export class CoreSiteHandlersProvider {
  private source: CoreSiteHandlersSource = async () => [];

  useSource(source: CoreSiteHandlersSource): void {
    this.source = source;
  }

  /** If these handlers can't be read, the application continues with its own. */
  getHandlers(siteId: string, delegate: string): Promise<CoreDelegateHandler[]> {
    return this.source(siteId, delegate).catch(() => []);
  }
}

/**
 * Calls back when plugins of the current site have brought new handlers, as long as the calling component is there: it may
 * have been drawn before they came.
 */
export function onSitePlugins(callback: () => void, siteId = inject(CoreSitesProvider).getCurrentSiteId()): void {
  const observer = inject(CoreEventsProvider).on(CoreEventsProvider.SITE_PLUGINS_LOADED, callback, siteId);
  inject(DestroyRef).onDestroy(() => observer.off());
}
