import { inject } from '@angular/core';

import type { CoreSite } from '@classes/site';

import { CoreEventsProvider } from './events';
import { CoreFeaturesProvider } from './features';
import { type CoreLogger, CoreLoggerProvider } from './logger';
import { CoreSiteHandlersProvider } from './site-handlers';
import { CoreSitesProvider } from './sites';

/** What every handler of every delegate has. */
export interface CoreDelegateHandler {
  /** Unique among the handlers of its delegate. */
  name: string;
  /** Whether the handler can be used on the site that is being opened; a handler without it always can. */
  isEnabled?(site: CoreSite): boolean | Promise<boolean>;
  /** A handler from a site's plugin that is only used when the application has none of its own. */
  isStandIn?: boolean;
}

/**
 * A registry through which one feature lets others extend it. It keeps the handlers by name, and knows which of them
 * are enabled for the current site.
 */
export abstract class CoreDelegate<Handler extends CoreDelegateHandler = CoreDelegateHandler> {
  protected readonly logger: CoreLogger;
  protected readonly sites = inject(CoreSitesProvider);
  protected readonly events = inject(CoreEventsProvider);

  /** The field by which the delegate finds its handlers. */
  protected readonly handlerKey: keyof Handler & string = 'name';

  protected readonly features = inject(CoreFeaturesProvider);
  private readonly siteHandlers = inject(CoreSiteHandlersProvider);
  private registered?: Map<string, Handler>;
  private enabled = new Map<string, Handler>();
  private enabledSiteId = '';
  /** Grows with every evaluation: an older one that ends late must not win. */
  private evaluation = 0;
  private updating: Promise<void> = Promise.resolve();

  /** @param delegateName The class's own name, which an optimised build doesn't know. */
  constructor(private readonly delegateName: string) {
    this.logger = inject(CoreLoggerProvider).getInstance(delegateName);

    const update = (): void => void this.updateEnabledHandlers();
    this.events.on(CoreEventsProvider.LOGIN, update);
    this.events.on(
      CoreEventsProvider.SITE_UPDATED,
      ({ siteId }) => siteId === this.sites.getCurrentSiteId() && update(),
    );
    this.events.on(CoreEventsProvider.SITE_PLUGINS_LOADED, update);
    this.events.on(CoreEventsProvider.LOGOUT, update);
    // A delegate may be made when somebody first asks for it, long after the login.
    queueMicrotask(update);
  }

  /** A second handler of the same name replaces the first, so that a site's plugins can be loaded again. */
  registerHandler(handler: Handler): void {
    this.handlers.set(handler.name, handler);

    if (this.sites.isLoggedIn()) {
      const { evaluation, updating } = this;
      const check = this.checkEnabled(handler, this.sites.getCurrentSite()!);

      this.updating = updating.then(async () => {
        const isEnabled = await check;
        // A later evaluation includes this handler.
        if (evaluation === this.evaluation && this.handlers.get(handler.name) === handler) {
          this.setEnabled(handler, isEnabled);
        }
      });
    }
  }

  getEnabledHandler(key: string): Handler | undefined {
    return this.isCurrent() ? this.enabled.get(key) : undefined;
  }

  getEnabledHandlers(): Record<string, Handler> {
    return this.isCurrent() ? Object.fromEntries(this.enabled) : {};
  }

  /** For what happens before anybody has signed in or for another account: no site has enabled handlers for it. */
  protected getRegisteredHandler(key: string): Handler | undefined {
    return this.getRegisteredHandlers().find((handler) => this.keyOf(handler) === key);
  }

  protected getRegisteredHandlers(): Handler[] {
    return [...this.handlers.values()];
  }

  /** Whether the enabled handlers of the current site are known. */
  areHandlersLoaded(): boolean {
    return this.isCurrent();
  }

  updateEnabledHandlers(): Promise<void> {
    const evaluation = ++this.evaluation;
    const siteId = this.sites.getCurrentSiteId();
    const site = this.sites.getCurrentSite()!;

    this.updating = (async () => {
      // Most handlers have no `isEnabled`. Asking each of fifty plugins would delay the first screen.
      const refused = new Set<Handler>();
      const ask = (handlers: Handler[]): Promise<unknown> =>
        Promise.all(
          handlers
            .filter((handler) => handler.isEnabled)
            .map(async (handler) => (await this.checkEnabled(handler, site)) || refused.add(handler)),
        );
      const own = siteId ? [...this.handlers.values()] : [];
      const asked = ask(own);
      const ofSite = siteId ? ((await this.siteHandlers.getHandlers(siteId, this.delegateName)) as Handler[]) : [];
      await Promise.all([asked, ask(ofSite)]);

      if (evaluation === this.evaluation) {
        // A handler of the site replaces the application's own one, unless it is a stand-in.
        this.enabled = new Map(
          [...ofSite.filter(({ isStandIn }) => isStandIn), ...own, ...ofSite.filter(({ isStandIn }) => !isStandIn)]
            .filter((handler) => !refused.has(handler))
            .map((handler) => [this.keyOf(handler), handler]),
        );
        this.enabledSiteId = siteId;
        this.enabledHandlersChanged();
      }
    })();

    return this.updating;
  }

  /** Resolves once the enabled handlers of the current site are known. */
  async handlersLoaded(): Promise<void> {
    let waitedFor: Promise<void> | undefined;
    while (waitedFor !== this.updating) {
      waitedFor = this.updating;
      await waitedFor;
    }
  }

  /** Whether the current site has switched a feature off. */
  protected isFeatureDisabled(name: string): boolean {
    return !!this.sites.getCurrentSite()?.isFeatureDisabled(name);
  }

  /** Called whenever the set of enabled handlers is a new one. */
  protected enabledHandlersChanged(): void {
    // Delegates that show their handlers publish them here.
  }

  /**
   * The handlers of the features. They are made when they are first asked for, because only then can they inject
   * everything they need.
   */
  private get handlers(): Map<string, Handler> {
    if (!this.registered) {
      this.registered = new Map();
      for (const handler of this.features.makeHandlers(this.delegateName as never) as Handler[]) {
        this.registered.set(handler.name, handler);
      }
    }

    return this.registered;
  }

  private setEnabled(handler: Handler, isEnabled: boolean): void {
    const key = this.keyOf(handler);

    if (isEnabled) {
      this.enabled.set(key, handler);
    } else if (this.enabled.get(key)?.name === handler.name) {
      this.enabled.delete(key);
    }
    this.enabledHandlersChanged();
  }

  private isCurrent(): boolean {
    return !!this.enabledSiteId && this.enabledSiteId === this.sites.getCurrentSiteId();
  }

  private keyOf(handler: Handler): string {
    return String(handler[this.handlerKey] ?? handler.name);
  }

  private async checkEnabled(handler: Handler, site: CoreSite): Promise<boolean> {
    try {
      return handler.isEnabled ? await handler.isEnabled(site) : true;
    } catch (error) {
      this.logger.warn(`Handler "${handler.name}" could not tell whether it is enabled`, error);

      return false;
    }
  }
}
