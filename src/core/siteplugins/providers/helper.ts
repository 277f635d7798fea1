import { Injectable, Injector, inject, runInInjectionContext } from '@angular/core';

import { CoreSite } from '@classes/site';
import { CoreCompileProvider } from '@core/compile/providers/compile';
import { CoreAppProvider } from '@providers/app';
import type { CoreDelegateHandler } from '@providers/delegate';
import { CoreEventsProvider } from '@providers/events';
import { CoreFeaturesProvider, lazyService } from '@providers/features';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreRestartProvider } from '@providers/restart';
import { CoreSiteHandlersProvider } from '@providers/site-handlers';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import type { CoreSitePluginsHandlerRecord, CoreSitePluginsKind, CoreSitePluginsRegister } from '../classes/handler';
import { SITE_PLUGINS_TABLE } from '../classes/table';
import type {
  CoreSitePluginsContentRecord,
  CoreSitePluginsHandlerSchema,
  CoreSitePluginsPluginRecord,
} from '../server';
import { CoreSitePluginsProvider } from './siteplugins';

/** What a handler's plugin answered at the start. */
interface InitResult {
  content: CoreSitePluginsContentRecord;
  /** Of the plugin that answered. */
  version: string;
  /** On the site's clock, in milliseconds. */
  time: number;
}

/** What is kept for the next start. */
interface Stored {
  plugins: CoreSitePluginsPluginRecord[];
  results: Record<string, InitResult>;
}

const RETRY_MS = 30000;
const ANNOUNCEMENT_DELAY = 50;
const ONLY_FROM_SITE = { getFromCache: 0, emergencyCache: 0 };

/**
 * Makes handlers of what a site adds to the application. What the device has stored is there at once; the site is asked
 * behind it, and whatever goes wrong in one plugin leaves the others alone.
 *
 * The main menu waits for it: what the first screen doesn't need anyway is loaded when it is used.
 */
@Injectable({ providedIn: 'root' })
export class CoreSitePluginsHelperProvider {
  private readonly compile = inject(CoreCompileProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly injector = inject(Injector);
  private readonly kinds = inject(CoreFeaturesProvider).makeHandlers('CoreSitePluginsHelperProvider');
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreSitePluginsHelperProvider');
  private readonly restart = inject(CoreRestartProvider);
  private readonly siteHandlers = inject(CoreSiteHandlersProvider);
  private readonly sitePlugins = inject(CoreSitePluginsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly urlUtils = lazyService(() => import('@providers/utils/url').then((m) => m.CoreUrlUtilsProvider));

  private stored: Stored = { plugins: [], results: {} };
  /** What makes the handlers of each kind. Fifty plugins of one kind would load it fifty times otherwise. */
  private readonly makers = new Map<CoreSitePluginsKind, ReturnType<CoreSitePluginsKind['load']>>();
  /** Where each handler is registered. */
  private readonly delegates = new Map<string, Set<string>>();
  /** By account: one whose site is silent keeps no other from its plugins. */
  private readonly updating = new Map<string, Promise<void>>();
  /** The account that lacks something of its site. */
  private failedSiteId = '';
  private announcement?: ReturnType<typeof setTimeout>;
  private storedText = '';

  constructor() {
    inject(CoreAppProvider).onlineChanges.subscribe(
      (isOnline) => isOnline && this.failedSiteId && void this.update(this.failedSiteId),
    );
    this.events.on(
      CoreEventsProvider.MY_COURSES_CHANGED,
      ({ siteId, added }) =>
        added?.length && siteId === this.sites.getCurrentSiteId() && void this.reloadCourseRestrictHandlers(),
    );
  }

  /** Brings back what the site had last time. */
  async restore(siteId: string, text: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const stored = this.textUtils.parseJSON<Stored | undefined>(text);
    if (!stored || !this.compile.trustsCodeOf(site.getURL())) {
      return;
    }
    this.stored = stored;
    this.storedText = text;
    const enabled = stored.plugins.filter((plugin) => this.isSitePluginEnabled(plugin, site));
    this.begin(enabled);
    await Promise.all(
      enabled.flatMap((plugin) =>
        Object.entries(plugin.parsedHandlers!).map(async ([handlerName, schema]) => {
          const result = stored.results[this.sitePlugins.getHandlerUniqueName(plugin, handlerName)];
          if (result) {
            await this.registerHandler(siteId, plugin, handlerName, schema, result.content);
            // What has none has had its old one taken away when it was new.
            if (schema.styles?.url) {
              this.showStyles(siteId, plugin, handlerName, schema);
            }
          }
        }),
      ),
    );
  }

  /** Asks the site what it has now. */
  async update(siteId: string): Promise<void> {
    await this.siteHandlers.isReady(siteId);
    if (siteId !== this.sites.getCurrentSiteId()) {
      return;
    }
    const updating = this.updating.get(siteId) ?? this.fetchAndLoad(siteId).finally(() => this.updating.delete(siteId));
    this.updating.set(siteId, updating);
    await updating;
  }

  /** The plugins that can be used. */
  async fetchSitePlugins(siteId: string): Promise<CoreSitePluginsPluginRecord[]> {
    const site = await this.sites.getSite(siteId);
    if (!site.wsAvailable('tool_mobile_get_plugins') || !this.compile.trustsCodeOf(site.getURL())) {
      return [];
    }
    const { plugins } = await site.read('tool_mobile_get_plugins', {}, { ...ONLY_FROM_SITE, saveToCache: 0 });

    return plugins.filter((plugin) => this.isSitePluginEnabled(plugin, site));
  }

  async loadSitePlugins(siteId: string, plugins: CoreSitePluginsPluginRecord[]): Promise<void> {
    const isNew = JSON.stringify(plugins) !== JSON.stringify(this.stored.plugins);
    this.stored.plugins = plugins;
    if (isNew) {
      this.begin(plugins);
      this.announce(siteId);
    }
    const names = new Set<string>();
    const loading = plugins.flatMap((plugin) =>
      Object.entries(plugin.parsedHandlers!).map(([handlerName, schema]) => {
        names.add(this.sitePlugins.getHandlerUniqueName(plugin, handlerName));

        // One that is never answered keeps none of the others.
        return this.loadHandler(siteId, plugin, handlerName, schema).catch((error) => {
          this.logger.error(`The handler "${handlerName}" of "${plugin.component}" could not be loaded`, error);
          this.failedSiteId = siteId;
        });
      }),
    );
    for (const name of Object.keys(this.stored.results).filter((known) => !names.has(known))) {
      delete this.stored.results[name];
      this.unregister(siteId, name);
    }
    await Promise.all(loading);
    await this.store(siteId);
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

  /** Translation key of a text of a plugin. */
  getPrefixedString(addon: string, key: string): string {
    return `plugin.${addon}.${key}`;
  }

  /** Asks again which courses a handler is for. Whoever wants to know meanwhile waits for the answer. */
  async reloadCourseRestrictHandlers(): Promise<void> {
    const records = this.sitePlugins.getHandlerRecords().filter(({ initResult }) => initResult.restrict?.courses);
    await Promise.all(
      records.map((record) => {
        // With what was known before, nobody waits for ever.
        const reload = (): Promise<void> => this.reloadInit(record).catch(() => undefined);
        record.updating = (record.updating ?? Promise.resolve()).then(reload);

        return record.updating;
      }),
    );
    if (records.length) {
      this.announce(records[0].siteId);
    }
  }

  /** The rules for the look of a handler, with its pictures and fonts on the device; nothing when it has none. */
  async downloadStyles(siteId: string, name: string, { styles }: CoreSitePluginsHandlerSchema): Promise<string> {
    const site = await this.sites.getSite(siteId);
    const componentId = `${name}#main`;
    const named = styles?.url;
    let url =
      named && !(await this.urlUtils()).isAbsoluteURL(named)
        ? this.textUtils.concatenatePaths(site.getURL(), named)
        : named;
    if (url && styles?.version) {
      url += `${url.includes('?') ? '&' : '?'}version=${styles.version}`;
    }
    void this.removeOldStyles(siteId, componentId, url).catch(() => undefined);
    if (!url) {
      return '';
    }
    const { COMPONENT } = CoreSitePluginsProvider;
    const options = { revision: styles!.version };
    const local = await this.filepool.downloadFile(siteId, url, COMPONENT, componentId, options);
    const css = await (await fetch(local)).text();

    return this.filepool.treatCSSCode(siteId, url, css, COMPONENT, name, styles!.version);
  }

  /** Shows a look in place of the handler's former one. */
  loadStyles(name: string, css: string): void {
    const id = `siteplugin-${name}`;
    document.getElementById(id)?.remove();
    if (css) {
      const element = Object.assign(document.createElement('style'), { id, textContent: css });
      document.head.append(element);
    }
  }

  private async fetchAndLoad(siteId: string): Promise<void> {
    this.failedSiteId = '';
    try {
      const plugins = await this.fetchSitePlugins(siteId);
      if (siteId !== this.sites.getCurrentSiteId()) {
        return;
      }
      await this.loadSitePlugins(siteId, plugins);
    } catch (error) {
      this.logger.debug('The plugins of the site could not be loaded', error);
      if (siteId === this.sites.getCurrentSiteId()) {
        this.failedSiteId = siteId;
      }
    }
    if (this.failedSiteId) {
      setTimeout(() => {
        if (this.failedSiteId && siteId === this.sites.getCurrentSiteId()) {
          void this.update(siteId);
        }
      }, RETRY_MS);
    }
  }

  /** From now on something of the site is in the application, which only a new start takes out again. */
  private begin(plugins: CoreSitePluginsPluginRecord[]): void {
    if (!plugins.length) {
      return;
    }
    this.restart.demand();
    this.sitePlugins.hasSitePluginsLoaded = true;
    const texts: Record<string, Record<string, string>> = {};
    for (const { addon, lang = {} } of plugins) {
      for (const [language, list] of Object.entries(lang)) {
        for (const [key, text] of Object.entries(list)) {
          (texts[this.getPrefixedString(addon, key)] ??= {})[language] = text;
        }
      }
    }
    this.translate.add(texts);
  }

  /** Several handlers may come close together; the screens follow once. */
  private announce(siteId: string): void {
    clearTimeout(this.announcement);
    this.announcement = setTimeout(() => {
      if (siteId === this.sites.getCurrentSiteId()) {
        this.events.trigger(CoreEventsProvider.SITE_PLUGINS_LOADED, {}, siteId);
        void this.store(siteId);
      }
    }, ANNOUNCEMENT_DELAY);
  }

  private async loadHandler(
    siteId: string,
    plugin: CoreSitePluginsPluginRecord,
    handlerName: string,
    schema: CoreSitePluginsHandlerSchema,
  ): Promise<void> {
    const name = this.sitePlugins.getHandlerUniqueName(plugin, handlerName);
    const site = await this.sites.getSite(siteId);
    const version = JSON.stringify([plugin.version, schema]);
    const known = this.stored.results[name];
    const isCurrent = known?.version === version;
    if (isCurrent && (!schema.init || site.now() - known.time < CoreSite.FREQUENCY_RARELY)) {
      return;
    }
    const content = await this.askInit(siteId, plugin, schema);
    this.stored.results[name] = { content, version, time: site.now() };
    if (!isCurrent || JSON.stringify(known.content) !== JSON.stringify(content)) {
      await this.registerHandler(siteId, plugin, handlerName, schema, content);
      this.showStyles(siteId, plugin, handlerName, schema);
      this.announce(siteId);
    }
  }

  private async askInit(
    siteId: string,
    { component }: CoreSitePluginsPluginRecord,
    { init }: CoreSitePluginsHandlerSchema,
  ): Promise<CoreSitePluginsContentRecord> {
    return init
      ? this.sitePlugins.getMethodContent(component, init, {}, { ...ONLY_FROM_SITE, saveToCache: 0 }, siteId)
      : {};
  }

  private async reloadInit(record: CoreSitePluginsHandlerRecord): Promise<void> {
    const { siteId, name, plugin, handlerSchema } = record;
    const content = await this.askInit(siteId, plugin, handlerSchema);
    record.initResult = content;
    if (this.stored.results[name]) {
      this.stored.results[name].content = content;
    }
  }

  private async registerHandler(
    siteId: string,
    plugin: CoreSitePluginsPluginRecord,
    handlerName: string,
    handlerSchema: CoreSitePluginsHandlerSchema,
    initResult: CoreSitePluginsContentRecord,
  ): Promise<void> {
    const name = this.sitePlugins.getHandlerUniqueName(plugin, handlerName);
    const kind = this.kinds.find((candidate) => candidate.name === handlerSchema.delegate);
    this.unregister(siteId, name);
    if (initResult.disabled) {
      return;
    }
    if (!kind) {
      this.logger.warn(`Nothing can be added to "${handlerSchema.delegate}"`, plugin, handlerSchema);

      return;
    }
    if (kind.needsDisplayData && !handlerSchema.displaydata) {
      this.logger.warn("Ignore site plugin because it doesn't provide displaydata", plugin, handlerSchema);

      return;
    }
    try {
      const make = await this.loadKind(kind);
      if (siteId !== this.sites.getCurrentSiteId()) {
        return;
      }
      const title = this.getPrefixedString(plugin.addon, handlerSchema.displaydata?.title || 'pluginname');
      const record = { siteId, name, title, plugin, handlerName, handlerSchema, initResult };
      const register: CoreSitePluginsRegister = (delegate, handler) => {
        this.siteHandlers.register(siteId, delegate, handler as CoreDelegateHandler);
        this.delegates.set(name, (this.delegates.get(name) ?? new Set()).add(delegate));
      };
      this.sitePlugins.setHandlerRecord(name, record);
      runInInjectionContext(this.injector, () => make(record, register));
    } catch (error) {
      this.logger.error(`The handler "${name}" could not be registered`, error);
    }
  }

  private loadKind(kind: CoreSitePluginsKind): ReturnType<CoreSitePluginsKind['load']> {
    const loading = this.makers.get(kind) ?? kind.load();
    this.makers.set(kind, loading);
    // The next try loads it again.
    loading.catch(() => this.makers.delete(kind));

    return loading;
  }

  /** Nobody waits for the look. */
  private showStyles(
    siteId: string,
    plugin: CoreSitePluginsPluginRecord,
    handlerName: string,
    schema: CoreSitePluginsHandlerSchema,
  ): void {
    const name = this.sitePlugins.getHandlerUniqueName(plugin, handlerName);
    void this.downloadStyles(siteId, name, schema)
      .then((css) => siteId === this.sites.getCurrentSiteId() && this.loadStyles(name, css))
      .catch((error) => this.logger.debug(`"${name}" has no look of its own yet`, error));
  }

  private unregister(siteId: string, name: string): void {
    this.delegates.get(name)?.forEach((delegate) => this.siteHandlers.remove(siteId, delegate, name));
    this.delegates.delete(name);
    this.sitePlugins.removeHandlerRecord(name);
  }

  private async removeOldStyles(siteId: string, componentId: string, url?: string): Promise<void> {
    const files = await this.filepool.getFilesByComponent(siteId, CoreSitePluginsProvider.COMPONENT, componentId);
    await Promise.all(
      files.filter((file) => file.url !== url).map((file) => this.filepool.removeFileByUrl(siteId, file.url)),
    );
  }

  private async store(siteId: string): Promise<void> {
    const { results } = this.stored;
    const plugins = this.stored.plugins.map((plugin) => ({ ...plugin, parsedHandlers: undefined }));
    // A site without plugins leaves nothing to look at for the next start.
    const text = plugins.length ? JSON.stringify({ plugins, results }) : '';
    if (text !== this.storedText) {
      this.storedText = text;
      const db = await this.sites.getSiteDb(siteId);
      await (text
        ? db.insertRecord(SITE_PLUGINS_TABLE.name, { id: 1, data: text })
        : db.deleteRecords(SITE_PLUGINS_TABLE.name));
    }
  }
}
