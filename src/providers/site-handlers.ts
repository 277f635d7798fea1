import { Injectable } from '@angular/core';

import type { CoreDelegateHandler } from './delegate';

/** Brings the handlers of a site that the device has stored. */
export type CoreSiteHandlersSource = (siteId: string) => Promise<void>;

/**
 * Handlers that a site brings itself, by the name of the delegate that they are for. Each delegate asks here whenever it
 * works out what the current site has, and no other part of it knows where they come from.
 */
@Injectable({ providedIn: 'root' })
export class CoreSiteHandlersProvider {
  private source: CoreSiteHandlersSource = () => Promise.resolve();
  private readonly stored = new Map<string, Promise<void>>();
  private readonly handlers = new Map<string, Map<string, CoreDelegateHandler>>();

  useSource(source: CoreSiteHandlersSource): void {
    this.source = source;
  }

  /**
   * A second handler of the same name replaces the first. Whoever registers one triggers
   * `CoreEventsProvider.SITE_PLUGINS_LOADED` when all are there.
   */
  register(siteId: string, delegate: string, handler: CoreDelegateHandler): void {
    const key = `${siteId}/${delegate}`;
    this.handlers.set(key, (this.handlers.get(key) ?? new Map()).set(handler.name, handler));
  }

  remove(siteId: string, delegate: string, name: string): void {
    this.handlers.get(`${siteId}/${delegate}`)?.delete(name);
  }

  /** Waits for what is stored, so that nothing looks unsupported at first; never for the site. */
  async getHandlers(siteId: string, delegate: string): Promise<CoreDelegateHandler[]> {
    await this.isReady(siteId);

    return [...(this.handlers.get(`${siteId}/${delegate}`)?.values() ?? [])];
  }

  isReady(siteId: string): Promise<void> {
    const stored = this.stored.get(siteId) ?? this.source(siteId).catch(() => undefined);
    this.stored.set(siteId, stored);

    return stored;
  }
}
