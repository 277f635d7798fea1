import { Injectable, Injector, inject, runInInjectionContext } from '@angular/core';

import type { CoreSite } from '@classes/site';
import { CoreCompileProvider } from '@core/compile/providers/compile';
import type { CoreDelegateHandler } from '@providers/delegate';
import { CoreEventsProvider } from '@providers/events';
import { type CoreDelegateHandlers, CoreFeaturesProvider } from '@providers/features';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreRestartProvider } from '@providers/restart';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import type { CoreSitePluginsHandlerRecord, CoreSitePluginsKind } from '../classes/handler';
import { SITE_PLUGINS_TABLE, type SitePluginsRow } from '../classes/table';
import type {
  CoreSitePluginsContentRecord,
  CoreSitePluginsHandlerSchema,
  CoreSitePluginsPluginRecord,
} from '../server';
import { CoreSitePluginsPermissionProvider } from './permission';
import { CoreSitePluginsProvider } from './siteplugins';

/** What a handler's plugin answered at the start. */
export interface CoreSitePluginsInit {
  content: CoreSitePluginsContentRecord;
  /** Of the plugin that answered. */
  version: string;
  /** On the site's clock, in milliseconds. */
  time: number;
  /** Rules for the look of the handler. */
  css?: string;
}

/** What the device knows of the plugins of a site. */
export interface CoreSitePluginsKnown {
  plugins: CoreSitePluginsPluginRecord[];
  /** By the names of the handlers. */
  results: Record<string, CoreSitePluginsInit>;
}

/** The first screen has the connection for itself. In milliseconds. */
const UPDATE_DELAY = 1000;

/** Stands among what the site adds to the settings. */
const PERMISSION_SETTING: CoreDelegateHandlers['CoreSettingsDelegate'] = {
  name: 'CoreSitePluginsPermission',
  getDisplayData: () => ({
    title: 'core.siteplugins.programs',
    icon: 'shield-checkmark',
    page: 'CoreSitePluginsPermissionPage',
  }),
};

/**
 * Keeps what the plugins of a site had to say, and makes their handlers when somebody asks for them. The main menu waits
 * for it, so everything else about plugins is loaded later.
 */
@Injectable({ providedIn: 'root' })
export class CoreSitePluginsStoreProvider {
  private readonly compile = inject(CoreCompileProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly injector = inject(Injector);
  private readonly kinds = inject(CoreFeaturesProvider).makeHandlers('CoreSitePluginsHelperProvider');
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreSitePluginsStoreProvider');
  private readonly permission = inject(CoreSitePluginsPermissionProvider);
  private readonly restart = inject(CoreRestartProvider);
  private readonly sitePlugins = inject(CoreSitePluginsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** By account. */
  private readonly known = new Map<string, Promise<CoreSitePluginsKnown>>();
  private readonly storedTexts = new Map<string, string>();

  constructor() {
    this.permission.allowed.subscribe((siteId) => void this.showAll(siteId));
  }

  /** The record is live: whoever learns something new changes it, and calls `save`. */
  open(siteId: string): Promise<CoreSitePluginsKnown> {
    const known = this.known.get(siteId) ?? this.restore(siteId);
    this.known.set(siteId, known);

    return known;
  }

  /** Before the site is asked. Whoever signs in for the first time lacks everything that it adds, and waits for nothing. */
  async waitForScreen(siteId: string): Promise<void> {
    await this.open(siteId);
    await new Promise((resolve) => setTimeout(resolve, this.storedTexts.has(siteId) ? UPDATE_DELAY : 0));
  }

  async save(siteId: string): Promise<void> {
    const { plugins, results } = await this.open(siteId);
    const text = JSON.stringify({
      plugins: plugins.map((plugin) => ({ ...plugin, parsedHandlers: undefined })),
      results,
    });
    if (text !== this.storedTexts.get(siteId)) {
      this.storedTexts.set(siteId, text);
      await (await this.sites.getSiteDb(siteId)).insertRecord(SITE_PLUGINS_TABLE.name, { id: 1, data: text });
    }
  }

  /** The code of a handler is loaded and runs when its delegate first wants to know. */
  async getHandlers(siteId: string, delegate: string): Promise<CoreDelegateHandler[]> {
    const handlers = await this.getPluginHandlers(siteId, delegate);
    const maySettle = delegate === 'CoreSettingsDelegate' && (await this.permission.isAsked(siteId));

    return maySettle ? [PERMISSION_SETTING, ...handlers] : handlers;
  }

  /** An account is no longer there. */
  async accountDeleted(siteId = this.sites.getCurrentSiteId()): Promise<void> {
    await this.permission
      .accountDeleted(siteId)
      .catch((error) => this.logger.warn('Answers could not be forgotten', error));
  }

  private async getPluginHandlers(siteId: string, delegate: string): Promise<CoreDelegateHandler[]> {
    await this.open(siteId);
    const kind = this.kinds.find(({ name, delegates = [name] }) => delegates.includes(delegate));
    const records = this.sitePlugins
      .getHandlerRecords()
      .filter((record) => record.siteId === siteId && record.handlerSchema.delegate === kind?.name);
    if (!kind || !records.length) {
      return [];
    }
    const make = await kind.load();

    return records.flatMap((record) => {
      const handler = (record.handlers ??= this.makeHandlers(record, make))[delegate];

      return handler ? Object.assign(handler, { isStandIn: !this.permission.isAllowed() }) : [];
    });
  }

  /** Those that can be used. */
  chooseEnabled(plugins: CoreSitePluginsPluginRecord[], site: CoreSite): CoreSitePluginsPluginRecord[] {
    return plugins.filter((plugin) => this.attempt(plugin, () => this.isSitePluginEnabled(plugin, site)));
  }

  /** One that the site has switched off, or that has no handlers that can be read, is not used. */
  isSitePluginEnabled(plugin: CoreSitePluginsPluginRecord, site: CoreSite): boolean {
    if (site.isFeatureDisabled(`sitePlugin_${plugin.component}_${plugin.addon}`) || !plugin.handlers) {
      return false;
    }
    plugin.parsedHandlers ??=
      this.textUtils.parseJSON(plugin.handlers, undefined, (error) =>
        this.logger.error('Error parsing site plugin handlers', error),
      ) || undefined;

    return !!plugin.parsedHandlers && Object.keys(plugin.parsedHandlers).length > 0;
  }

  /** From now on something of the site is in the application, which only a new start takes out again. */
  begin(plugins: CoreSitePluginsPluginRecord[]): void {
    if (!plugins.length) {
      return;
    }
    this.restart.requireRestart();
    this.sitePlugins.hasSitePluginsLoaded = true;
    const texts: Record<string, Record<string, string>> = {};
    for (const { addon, lang } of plugins) {
      // Sites write nothing in several ways.
      for (const [language, list] of Object.entries(lang ?? {})) {
        for (const [key, text] of Object.entries(list ?? {})) {
          (texts[this.getPrefixedString(addon, key)] ??= {})[language] = String(text ?? '');
        }
      }
    }
    this.translate.add(texts);
  }

  /** Takes the place of what was known of the handler. */
  setHandler(
    siteId: string,
    plugin: CoreSitePluginsPluginRecord,
    handlerName: string,
    handlerSchema: CoreSitePluginsHandlerSchema,
    initResult: CoreSitePluginsContentRecord,
  ): void {
    const name = this.sitePlugins.getHandlerUniqueName(plugin, handlerName);
    const kind = this.kinds.find((candidate) => candidate.name === handlerSchema.delegate);
    if (!kind) {
      this.logger.warn(`Nothing can be added to "${handlerSchema.delegate}"`, plugin, handlerSchema);
    } else if (kind.needsDisplayData && !handlerSchema.displaydata) {
      this.logger.warn("Ignore site plugin because it doesn't provide displaydata", plugin, handlerSchema);
    } else if (!initResult.disabled) {
      const { displaydata } = handlerSchema;
      if (displaydata?.icon) {
        // Whatever a site names so must not keep the rest of a list from being shown.
        displaydata.icon = String(displaydata.icon);
      }
      const title = this.getPrefixedString(plugin.addon, displaydata?.title || 'pluginname');
      this.sitePlugins.setHandlerRecord(name, { siteId, name, title, plugin, handlerName, handlerSchema, initResult });

      return;
    }
    this.sitePlugins.removeHandlerRecord(name);
  }

  /** Shows a look in place of the handler's former one. It belongs to what the user may not have allowed. */
  loadStyles(name: string, css = ''): void {
    const id = `siteplugin-${name}`;
    document.getElementById(id)?.remove();
    if (css && this.permission.isAllowed()) {
      const element = Object.assign(document.createElement('style'), { id, textContent: css });
      document.head.append(element);
    }
  }

  /** What the site brings may run from now on. */
  private async showAll(siteId: string): Promise<void> {
    const { results } = await this.open(siteId);
    if (siteId === this.sites.getCurrentSiteId() && Object.keys(results).length) {
      for (const [name, { css }] of Object.entries(results)) {
        this.loadStyles(name, css);
      }
      this.events.trigger(CoreEventsProvider.SITE_PLUGINS_LOADED, {}, siteId);
    }
  }

  /** Translation key of a text of a plugin. */
  private getPrefixedString(addon: string, key: string): string {
    return `plugin.${addon}.${key}`;
  }

  /** Whatever is wrong with one plugin leaves the others alone. */
  private attempt<T>(plugin: CoreSitePluginsPluginRecord, work: () => T): T | undefined {
    try {
      return work();
    } catch (error) {
      this.logger.error(`The plugin "${plugin?.component}" can't be used`, error);

      return undefined;
    }
  }

  private async restore(siteId: string): Promise<CoreSitePluginsKnown> {
    const site = await this.sites.getSite(siteId);
    // What can't be read comes anew from the site.
    const [row] = await site
      .getDb()
      .getRecords<SitePluginsRow>(SITE_PLUGINS_TABLE.name)
      .catch(() => []);
    if (siteId !== this.sites.getCurrentSiteId()) {
      // Nothing of it may come into the session of another account. It is read again when this one is back.
      this.known.delete(siteId);

      return { plugins: [], results: {} };
    }
    const stored = row && this.textUtils.parseJSON<CoreSitePluginsKnown | undefined>(row.data);
    if (!stored) {
      return { plugins: [], results: {} };
    }
    this.storedTexts.set(siteId, row.data);
    if (!this.compile.trustsCodeOf(site.getURL())) {
      return { plugins: [], results: {} };
    }
    const enabled = this.chooseEnabled(stored.plugins, site);
    if (enabled.length) {
      await this.permission.load(siteId);
    }
    this.begin(enabled);
    for (const plugin of enabled) {
      for (const [handlerName, schema] of Object.entries(plugin.parsedHandlers!)) {
        const name = this.sitePlugins.getHandlerUniqueName(plugin, handlerName);
        const result = stored.results[name];
        if (result) {
          this.attempt(plugin, () => this.setHandler(siteId, plugin, handlerName, schema, result.content));
          this.loadStyles(name, result.css);
        }
      }
    }

    return stored;
  }

  /** @returns By the names of their delegates. */
  private makeHandlers(
    record: CoreSitePluginsHandlerRecord,
    make: Awaited<ReturnType<CoreSitePluginsKind['load']>>,
  ): NonNullable<CoreSitePluginsHandlerRecord['handlers']> {
    const handlers: Record<string, CoreDelegateHandler> = {};
    this.logger.debug(`Register site plugin in ${record.handlerSchema.delegate}:`, record);
    try {
      runInInjectionContext(this.injector, () =>
        make(record, (delegate, handler) => (handlers[delegate] = handler as CoreDelegateHandler)),
      );
    } catch (error) {
      this.logger.error(`The handler "${record.name}" could not be registered`, error);
    }

    return handlers;
  }
}
