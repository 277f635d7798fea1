import { Injectable, inject } from '@angular/core';

import { isRefusal } from '@classes/errors';
import { CoreSite } from '@classes/site';
import { CoreCompileProvider } from '@core/compile/providers/compile';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreFileProvider } from '@providers/file';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTextUtilsProvider } from '@providers/utils/text';
import { CoreUrlUtilsProvider } from '@providers/utils/url';

import type {
  CoreSitePluginsContentRecord,
  CoreSitePluginsHandlerSchema,
  CoreSitePluginsPluginRecord,
} from '../server';
import { CoreSitePluginsPermissionProvider } from './permission';
import { CoreSitePluginsProvider } from './siteplugins';
import { type CoreSitePluginsKnown, CoreSitePluginsStoreProvider } from './store';

/** Before the first further try. */
const RETRY_MS = 30000;
/** Up to this pause a try needn't wait for its time. */
const MOST_HURRIED_MS = 4 * RETRY_MS;
const ANNOUNCEMENT_DELAY = 50;
/** How long a plugin that doesn't answer can keep others waiting. */
const INIT_PATIENCE = 3000;
const ONLY_FROM_SITE = { getFromCache: 0, emergencyCache: 0 };

/**
 * Asks the site what its plugins have to say, behind what the device knows already. Whatever goes wrong in one plugin
 * leaves the others alone.
 */
@Injectable({ providedIn: 'root' })
export class CoreSitePluginsHelperProvider {
  private readonly compile = inject(CoreCompileProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly file = inject(CoreFileProvider);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreSitePluginsHelperProvider');
  private readonly permission = inject(CoreSitePluginsPermissionProvider);
  private readonly sitePlugins = inject(CoreSitePluginsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly store = inject(CoreSitePluginsStoreProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly urlUtils = inject(CoreUrlUtilsProvider);

  /** By account: one whose site is silent keeps no other from its plugins. */
  private readonly updating = new Map<string, Promise<void>>();
  /** The account that lacks something of its site. */
  private lacking?: { siteId: string; mayComeLater: boolean };
  /** Grows with each try in vain. */
  private pause = RETRY_MS;
  private retry?: ReturnType<typeof setTimeout>;
  private announcement?: ReturnType<typeof setTimeout>;

  constructor() {
    inject(CoreAppProvider).onlineChanges.subscribe((isOnline) => isOnline && this.tryAgain());
    // A call that is never answered makes the site look silent each time.
    this.events.on(CoreEventsProvider.SITE_ANSWERS_AGAIN, () => this.pause < MOST_HURRIED_MS && this.tryAgain());
    this.events.on(CoreEventsProvider.REFRESHED, () => this.tryAgain());
    // A site says nothing of its plugins before the user has agreed to its policy.
    this.events.on(CoreEventsProvider.SESSION_RENEWED, () => this.tryAgain());
  }

  /** Asks the site what it has now. */
  async update(siteId: string): Promise<void> {
    if (siteId !== this.sites.getCurrentSiteId()) {
      return;
    }
    const updating = this.updating.get(siteId) ?? this.fetchAndLoad(siteId).finally(() => this.updating.delete(siteId));
    this.updating.set(siteId, updating);
    // The site may be silent for long.
    if ((await this.store.open(siteId)).plugins.length) {
      void this.permission.ask(siteId);
    }
    await updating;
  }

  /** The plugins that can be used. */
  async fetchSitePlugins(siteId: string): Promise<CoreSitePluginsPluginRecord[]> {
    const site = await this.sites.getSite(siteId);
    if (!site.wsAvailable('tool_mobile_get_plugins') || !this.compile.trustsCodeOf(site.getURL())) {
      return [];
    }
    const { plugins } = await site.read('tool_mobile_get_plugins', {}, { ...ONLY_FROM_SITE, saveToCache: 0 });

    return this.store.chooseEnabled(plugins, site);
  }

  async loadSitePlugins(siteId: string, plugins: CoreSitePluginsPluginRecord[]): Promise<void> {
    const known = await this.store.open(siteId);
    if (plugins.length) {
      await this.permission.load(siteId);
      void this.permission.ask(siteId);
    }
    const isNew = JSON.stringify(plugins) !== JSON.stringify(known.plugins);
    known.plugins = plugins;
    if (isNew) {
      this.store.begin(plugins);
      this.announce(siteId);
    }
    const names = new Set<string>();
    const loading = plugins.flatMap((plugin) =>
      Object.entries(plugin.parsedHandlers!).map(([handlerName, schema]) => {
        names.add(this.sitePlugins.getHandlerUniqueName(plugin, handlerName));

        // One that is never answered keeps none of the others.
        return this.loadHandler(siteId, known, plugin, handlerName, schema).catch((error) => {
          this.logger.error(`The handler "${handlerName}" of "${plugin.component}" could not be loaded`, error);
          this.fail(siteId, error);
        });
      }),
    );
    for (const name of Object.keys(known.results).filter((candidate) => !names.has(candidate))) {
      delete known.results[name];
      this.sitePlugins.removeHandlerRecord(name);
      this.store.loadStyles(name);
      void this.removeOldStyles(siteId, name).catch(() => undefined);
    }
    await Promise.all(loading);
    await this.store.save(siteId);
  }

  async coursesChanged({ siteId, added }: { siteId: string; added: unknown[] }): Promise<void> {
    if (added.length && siteId === this.sites.getCurrentSiteId()) {
      await this.reloadCourseRestrictHandlers(siteId);
    }
  }

  /** Asks again which courses a handler is for. Whoever wants to know meanwhile waits a little for the answer. */
  async reloadCourseRestrictHandlers(siteId = this.sites.getCurrentSiteId()): Promise<void> {
    const { results } = await this.store.open(siteId);
    for (const record of this.sitePlugins.getHandlerRecords()) {
      if (record.siteId === siteId && record.initResult.restrict?.courses) {
        const reload = this.askInit(siteId, record.plugin, record.handlerSchema).then(
          (content) => {
            // Of two questions the later one has the newer answer.
            if (updating === record.updating && results[record.name]) {
              record.initResult = results[record.name].content = content;
              this.announce(siteId);
            }
          },
          () => undefined,
        );
        const patience = new Promise<void>((resolve) => setTimeout(resolve, INIT_PATIENCE));
        const updating = (record.updating = Promise.race([reload, patience]));
      }
    }
  }

  /** The rules for the look of a handler, with its pictures and fonts on the device; nothing when it has none. */
  async downloadStyles(siteId: string, name: string, { styles }: CoreSitePluginsHandlerSchema): Promise<string> {
    const site = await this.sites.getSite(siteId);
    const named = styles?.url;
    let url =
      named && !this.urlUtils.isAbsoluteURL(named) ? this.textUtils.concatenatePaths(site.getURL(), named) : named;
    if (url && styles?.version) {
      url += `${url.includes('?') ? '&' : '?'}version=${styles.version}`;
    }
    void this.removeOldStyles(siteId, name, url).catch(() => undefined);
    if (!url) {
      return '';
    }
    const { COMPONENT } = CoreSitePluginsProvider;
    const options = { revision: styles!.version };
    await this.filepool.downloadFile(siteId, url, COMPONENT, styleFilesOf(name), options);
    // Its address answers only once the service worker is there, which is later than the first login.
    const css = await this.file.readFile(await this.filepool.getInternalUrlByUrl(siteId, url));

    return this.filepool.treatCSSCode(siteId, url, css, COMPONENT, name, styles!.version);
  }

  private tryAgain(): void {
    const { siteId } = this.lacking ?? {};
    if (siteId && siteId === this.sites.getCurrentSiteId()) {
      void this.update(siteId);
    }
  }

  private async fetchAndLoad(siteId: string): Promise<void> {
    this.lacking = undefined;
    try {
      const plugins = await this.fetchSitePlugins(siteId);
      if (siteId !== this.sites.getCurrentSiteId()) {
        return;
      }
      await this.loadSitePlugins(siteId, plugins);
    } catch (error) {
      this.logger.debug('The plugins of the site could not be loaded', error);
      this.fail(siteId, error);
    }
    if (siteId === this.sites.getCurrentSiteId()) {
      this.planNextTry();
    }
  }

  private fail(siteId: string, error: unknown): void {
    if (siteId === this.sites.getCurrentSiteId()) {
      // What the site refuses it refuses again, until somebody has mended it there and the user asks for it.
      this.lacking = { siteId, mayComeLater: !!this.lacking?.mayComeLater || !isRefusal(error) };
    }
  }

  private planNextTry(): void {
    clearTimeout(this.retry);
    if (this.lacking?.mayComeLater) {
      this.retry = setTimeout(() => this.tryAgain(), this.pause);
      this.pause *= 2;
    } else {
      this.pause = RETRY_MS;
    }
  }

  /** Several handlers may come close together; the screens follow once. */
  private announce(siteId: string): void {
    clearTimeout(this.announcement);
    this.announcement = setTimeout(() => {
      if (siteId === this.sites.getCurrentSiteId()) {
        this.events.trigger(CoreEventsProvider.SITE_PLUGINS_LOADED, {}, siteId);
        void this.store.save(siteId);
      }
    }, ANNOUNCEMENT_DELAY);
  }

  private async loadHandler(
    siteId: string,
    { results }: CoreSitePluginsKnown,
    plugin: CoreSitePluginsPluginRecord,
    handlerName: string,
    schema: CoreSitePluginsHandlerSchema,
  ): Promise<void> {
    const name = this.sitePlugins.getHandlerUniqueName(plugin, handlerName);
    const site = await this.sites.getSite(siteId);
    const version = JSON.stringify([plugin.version, schema]);
    const known = results[name];
    const isCurrent = known?.version === version;
    // The answer depends on the person. Whoever has just got the right to use a plugin is waiting for it.
    const isOld = known?.content.disabled || site.now() - known?.time >= CoreSite.FREQUENCY_SOMETIMES;
    if (!isCurrent || (schema.init && isOld)) {
      const content = await this.askInit(siteId, plugin, schema);
      if (siteId !== this.sites.getCurrentSiteId()) {
        return;
      }
      results[name] = { content, version, time: site.now(), css: known?.css };
      if (!isCurrent || JSON.stringify(known.content) !== JSON.stringify(content)) {
        this.store.setHandler(siteId, plugin, handlerName, schema, content);
        this.announce(siteId);
      }
    }
    if (results[name]?.content.disabled) {
      // It is asked again when the user refreshes something.
      this.lacking ??= { siteId, mayComeLater: false };
    }
    // Also of one that is current: its files may have been deleted to free space.
    if (!isCurrent || schema.styles?.url) {
      void this.updateStyles(siteId, name, schema);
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

  /** Nobody waits for the look. */
  private async updateStyles(siteId: string, name: string, schema: CoreSitePluginsHandlerSchema): Promise<void> {
    try {
      const css = await this.downloadStyles(siteId, name, schema);
      const result = (await this.store.open(siteId)).results[name];
      if (result && css !== (result.css ?? '') && siteId === this.sites.getCurrentSiteId()) {
        result.css = css;
        this.store.loadStyles(name, css);
        await this.store.save(siteId);
      }
    } catch (error) {
      this.logger.debug(`"${name}" has no look of its own yet`, error);
      this.fail(siteId, error);
    }
  }

  private async removeOldStyles(siteId: string, name: string, url?: string): Promise<void> {
    const files = await this.filepool.getFilesByComponent(
      siteId,
      CoreSitePluginsProvider.COMPONENT,
      styleFilesOf(name),
    );
    await Promise.all(
      files.filter((file) => file.url !== url).map((file) => this.filepool.removeFileByUrl(siteId, file.url)),
    );
  }
}

const styleFilesOf = (name: string): string => `${name}#main`;
