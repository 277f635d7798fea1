import { CoreConfigConstants } from '@configconstants';
import type { CoreAppProvider } from '@providers/app';
import type { CoreDbProvider } from '@providers/db';
import type { CoreEventsProvider } from '@providers/events';
import type { CoreFileProvider } from '@providers/file';
import type { CoreSiteBrowser, CoreSiteWindow } from '@providers/site-browser';
import type { CoreUploadOptions, CoreWSProvider } from '@providers/ws';

import { CoreWSError, SESSION_ERRORS, isRefusal } from './errors';
import type { CoreParams } from './params';
import type {
  CoreSiteConfigRecord,
  CoreSiteInfoRecord,
  CoreSitePublicConfigRecord,
  ServerAnswer,
  ServerFunctionName,
  ServerParams,
} from './server';
import type { CoreDbTableSchema, SQLiteDB } from './sqlitedb';

/** How a request is answered. Flags may be given as 1 and 0, as templates of sites write them; they are on by default. */
export interface CoreSiteWSPreSets {
  /** Groups cached answers, to mark them stale together. */
  cacheKey?: string;
  updateFrequency?: number;
  getFromCache?: boolean | number;
  saveToCache?: boolean | number;
  /** A stored answer will do, however old; a screen shows it at once and asks again behind it. Off by default. */
  acceptStale?: boolean;
  /**
   * Has an old answer that was accepted renewed in the background. Called when the site's answer is another one; it is
   * stored by then.
   */
  onNewer?: () => void;
  /** An old answer is better than none. */
  emergencyCache?: boolean | number;
  /** A refusal of the site is an answer too, so no old one stands in for it. */
  heedsRefusal?: boolean;
  /** Called when the answer is a stored one. */
  onStored?: () => void;
  timeout?: number;
  /** The site carries out what comes under one id once, however often it is sent. */
  callid?: string;
  /** Further parameters, such as a password, which don't stand beside the stored answer. */
  unstored?: object;
}

export interface CoreSiteValues {
  id: string;
  siteUrl: string;
  token: string;
  info?: CoreSiteInfoRecord;
  privateToken?: string;
  config?: CoreSiteConfigRecord;
  loggedOut?: boolean;
}

export interface CoreSiteServices {
  app: CoreAppProvider;
  db: CoreDbProvider;
  events: CoreEventsProvider;
  file: CoreFileProvider;
  ws: CoreWSProvider;
  browser: CoreSiteBrowser;
  /** The bus's class with the names of its events, which this one must not import. */
  eventNames: typeof CoreEventsProvider;
}

export const WS_CACHE_TABLE: CoreDbTableSchema = {
  name: 'wscache',
  columns: [
    { name: 'id', type: 'TEXT', primaryKey: true },
    { name: 'data', type: 'TEXT' },
    { name: 'key', type: 'TEXT' },
    { name: 'expirationTime', type: 'INTEGER' },
  ],
};

interface CacheRow {
  data: string;
  expirationTime: number;
}

/** A request whose answer has not come yet. */
interface Call {
  id: string;
  /** What is stored is newer than the answer will be. */
  isOvertaken: boolean;
}

/** A stored site account with its session. */
export class CoreSite {
  /** How long a cached answer counts as current, in milliseconds. */
  static readonly FREQUENCY_OFTEN = 120000;
  static readonly FREQUENCY_USUALLY = 420000;
  static readonly FREQUENCY_SOMETIMES = 3600000;
  static readonly FREQUENCY_RARELY = 43200000;

  readonly id: string;
  token: string;
  privateToken?: string;
  infos?: CoreSiteInfoRecord;
  config?: CoreSiteConfigRecord;

  private readonly siteUrl: string;
  private loggedOut: boolean;
  private readonly db: SQLiteDB;
  private readonly ongoing = new Map<string, Promise<unknown>>();
  /** In the order in which they were sent. */
  private readonly calls = new Set<Call>();
  /** Grows when cached answers are marked stale: an answer that is under way at that time may be stale as well. */
  private invalidations = 0;

  constructor(
    private readonly services: CoreSiteServices,
    values: CoreSiteValues,
  ) {
    this.id = values.id;
    this.siteUrl = values.siteUrl.replace(/\/+$/, '');
    this.token = values.token;
    this.privateToken = values.privateToken;
    this.infos = values.info;
    this.config = values.config;
    this.loggedOut = !!values.loggedOut;
    this.db = services.db.getDB(CoreSite.databaseName(values.id));
  }

  static databaseName(siteId: string): string {
    return `Site-${siteId}`;
  }

  static folderPath(siteId: string): string {
    return `sites/${siteId}`;
  }

  getId(): string {
    return this.id;
  }

  getURL(): string {
    return this.siteUrl;
  }

  getToken(): string {
    return this.token;
  }

  getPrivateToken(): string | undefined {
    return this.privateToken;
  }

  getInfo(): CoreSiteInfoRecord | undefined {
    return this.infos;
  }

  /** Callers keep the record, so its values change in place. */
  setInfo(info: CoreSiteInfoRecord): void {
    if (this.infos) {
      Object.keys(this.infos).forEach((name) => delete this.infos![name as keyof CoreSiteInfoRecord]);
      Object.assign(this.infos, info);
    } else {
      this.infos = info;
    }
  }

  getUserId(): number {
    return this.infos?.userid ?? 0;
  }

  getSiteName(): string {
    return siteNameOf(this.infos);
  }

  getSiteHomeId(): number {
    return this.infos?.siteid ?? 1;
  }

  getDb(): SQLiteDB {
    return this.db;
  }

  getStoredConfig(): CoreSiteConfigRecord | false;
  getStoredConfig(name: string): any;
  getStoredConfig(name?: string): any {
    return (name ? this.config?.[name] : this.config) || false;
  }

  isLoggedOut(): boolean {
    return this.loggedOut;
  }

  setLoggedOut(loggedOut: boolean): void {
    this.loggedOut = loggedOut;
  }

  wsAvailable(name: ServerFunctionName): boolean {
    return this.wsAvailableByName(name);
  }

  wsAvailableByName(name: string): boolean {
    return !!this.infos?.functions?.some((offered) => offered.name === name);
  }

  isFeatureDisabled(name: string): boolean {
    return isFeatureListed(this.config?.tool_mobile_disabledfeatures, name);
  }

  isVersionGreaterEqualThan(version: string): boolean {
    return compareVersions(this.infos?.release ?? '', version) >= 0;
  }

  /** A feature that the site says nothing about is there. */
  canUseAdvancedFeature(name: string, whenUndefined = true): boolean {
    const feature = this.infos?.advancedfeatures?.find((candidate) => candidate.name === name);

    return feature ? !!Number(feature.value) : whenUndefined;
  }

  canDownloadFiles(): boolean {
    return !!Number(this.infos?.downloadfiles ?? 1);
  }

  canUploadFiles(): boolean {
    return !!Number(this.infos?.uploadfiles ?? 1);
  }

  containsUrl(url: string): boolean {
    return siteContainsUrl(this.siteUrl, url);
  }

  /** The address of the site itself rather than of something on it. */
  isRootUrl(url: string): boolean {
    return comparableUrl(url) === comparableUrl(this.siteUrl);
  }

  /** The answer of a function of the server, cached where the pre-sets let it. */
  read<N extends ServerFunctionName>(
    name: N,
    ...[data, preSets]: CoreParams<ServerParams<N>, [preSets?: CoreSiteWSPreSets]>
  ): Promise<ServerAnswer<N>> {
    return this.readByName(name, data, preSets);
  }

  /** @param name Known at run time only. */
  async readByName(name: string, data: object = {}, preSets: CoreSiteWSPreSets = {}): Promise<any> {
    const id = requestId(name, data);

    if (!isOn(preSets.getFromCache)) {
      return this.fetch(name, data, preSets, id);
    }
    const cached = await this.cachedAnswer(id, !preSets.acceptStale);
    if (cached) {
      preSets.onStored?.();
      if (preSets.onNewer && !cached.isCurrent) {
        void this.renew(name, data, preSets, JSON.stringify(cached.data)).catch(() => undefined);
      }

      return cached.data;
    }
    // Screens that open together ask for the same things. Each adds to its answer, so each has its own.
    const ongoing = this.ongoing.get(id);
    if (ongoing) {
      return structuredClone(await ongoing);
    }

    const answer = this.fetch(name, data, preSets, id);
    this.ongoing.set(id, answer);

    try {
      return await answer;
    } finally {
      if (this.ongoing.get(id) === answer) {
        this.ongoing.delete(id);
      }
    }
  }

  /** Calls a function that changes something on the server: it is always sent, and its answer never stored. */
  write<N extends ServerFunctionName>(
    name: N,
    ...[data, preSets]: CoreParams<ServerParams<N>, [preSets?: CoreSiteWSPreSets]>
  ): Promise<ServerAnswer<N>> {
    return this.writeByName(name, data, preSets);
  }

  /** @param name Known at run time only. */
  async writeByName(name: string, data: object = {}, preSets: CoreSiteWSPreSets = {}): Promise<any> {
    return this.fetch(name, data, { ...preSets, saveToCache: false, emergencyCache: false }, '');
  }

  /** Sends a file to the site. What it answers depends on the parameters (docs/server-interface.md). */
  async uploadFile<T = any>(file: Blob, params: Record<string, string>, options: CoreUploadOptions = {}): Promise<T> {
    const { token } = this;
    try {
      return await this.services.ws.upload(this.siteUrl, token, file, params, options);
    } catch (error) {
      this.treatSessionError(error, token);
      throw error;
    }
  }

  /** Marks the answers of a key stale. They stay, for the time when the server can't be reached. */
  async invalidateWsCacheForKey(key: string): Promise<void> {
    this.forgetOngoing();
    await this.db.updateRecords(WS_CACHE_TABLE.name, { expirationTime: 0 }, { key });
  }

  async invalidateWsCacheForKeyStartingWith(prefix: string): Promise<void> {
    this.forgetOngoing();
    await this.db.updateRecordsWhere(WS_CACHE_TABLE.name, { expirationTime: 0 }, 'substr(key, 1, ?) = ?', [
      prefix.length,
      prefix,
    ]);
  }

  async invalidateWsCache(): Promise<void> {
    this.forgetOngoing();
    await this.db.updateRecords(WS_CACHE_TABLE.name, { expirationTime: 0 });
  }

  /**
   * Takes what the site has accepted into an answer that was stored before, so that the user still sees it when the site
   * can't be asked again. More may hang on the change, so the answer has to be marked stale as well.
   */
  async amendWsCache<N extends ServerFunctionName>(
    name: N,
    data: ServerParams<N>,
    amend: (answer: ServerAnswer<N>) => void,
  ): Promise<void> {
    const id = requestId(name, data);
    const cached = await this.cachedAnswer(id, false);

    if (cached) {
      amend(cached.data);
      this.calls.forEach((call) => (call.isOvertaken ||= call.id === id));
      await this.db.updateRecords(WS_CACHE_TABLE.name, { data: JSON.stringify(cached.data) }, { id });
    }
  }

  /** What the server says about the site and the user, now. */
  fetchInfo(): Promise<CoreSiteInfoRecord> {
    return this.write('core_site_get_info');
  }

  getConfig(): Promise<CoreSiteConfigRecord> {
    return this.write('tool_mobile_get_config');
  }

  getPublicConfig(): Promise<CoreSitePublicConfigRecord> {
    return this.services.ws.callAjax('tool_mobile_get_public_config', {}, { siteUrl: this.siteUrl });
  }

  async getDocsUrl(page = ''): Promise<string> {
    return `${this.siteUrl}/help${page && `/${page}`}`;
  }

  /** An address from which the web view can show a file of the site. */
  getFileUrl(url: string): string {
    if (!this.infos?.filekey || !this.containsUrl(url) || !url.includes('/pluginfile/')) {
      return url;
    }
    const address = new URL(url);
    // Old texts may still name the unprotected address, which would show the key to the network.
    address.protocol = new URL(this.siteUrl).protocol;
    address.searchParams.set('filekey', this.infos.filekey);

    return address.href;
  }

  /** An address that signs the account in and then shows `url`; `url` itself when there is none. */
  async getAutoLoginUrl(url: string, _showModal = true): Promise<string> {
    if (!this.privateToken || !this.containsUrl(url) || !this.services.app.isOnline()) {
      return url;
    }
    try {
      const { autologinurl, key } = await this.write('tool_mobile_create_autologin_key', {
        privatetoken: this.privateToken,
      });
      const address = new URL(autologinurl, `${this.siteUrl}/`);
      // The key signs the account in, so it goes to its own site only.
      if (!this.containsUrl(address.href)) {
        return url;
      }
      address.searchParams.set('userid', String(this.getUserId()));
      address.searchParams.set('key', key);
      address.searchParams.set('urltogo', url);

      return address.href;
    } catch {
      return url;
    }
  }

  openInAppWithAutoLogin(url: string): Promise<CoreSiteWindow> {
    return this.services.browser.openInApp(this.getAutoLoginUrl(url));
  }

  openInBrowserWithAutoLogin(url: string): Promise<void> {
    return this.services.browser.openInSystem(this.getAutoLoginUrl(url));
  }

  openInBrowserWithAutoLoginIfSameSite(url: string): Promise<void> {
    return this.services.browser.openInSystem(this.containsUrl(url) ? this.getAutoLoginUrl(url) : url);
  }

  getSpaceUsage(): Promise<number> {
    return this.services.file.getFolderSize(CoreSite.folderPath(this.id));
  }

  deleteFolder(): Promise<void> {
    return this.services.file.removeDir(CoreSite.folderPath(this.id));
  }

  private async fetch(name: string, data: object, preSets: CoreSiteWSPreSets, id: string): Promise<any> {
    const { token, invalidations } = this;
    const saves = isOn(preSets.saveToCache) && !!id;
    const call: Call = { id, isOvertaken: false };
    let answer: unknown;
    this.calls.add(call);

    try {
      const params = { ...data, ...preSets.unstored };
      answer = await this.services.ws.callByName(this.siteUrl, token, name, params, preSets.timeout, preSets.callid);
      if (saves) {
        this.overtakeOlder(call);
      }
    } catch (error) {
      this.treatSessionError(error, token);
      const isHeeded = preSets.heedsRefusal && isRefusal(error);
      const cached = isOn(preSets.emergencyCache) && !isHeeded && id && (await this.cachedAnswer(id, false));
      if (cached) {
        preSets.onStored?.();

        return cached.data;
      }
      throw error;
    } finally {
      this.calls.delete(call);
    }

    if (!saves) {
      return answer;
    }
    if (call.isOvertaken) {
      // A screen that has asked twice must not end with the older answer.
      return (await this.cachedAnswer(id, false))?.data ?? answer;
    }
    await this.db
      .insertRecord(WS_CACHE_TABLE.name, {
        id,
        data: JSON.stringify(answer),
        key: preSets.cacheKey ?? null,
        expirationTime:
          invalidations === this.invalidations
            ? Date.now() + (preSets.updateFrequency ?? CoreSite.FREQUENCY_USUALLY)
            : 0,
      })
      // A full disk must not take away an answer that has arrived.
      .catch(() => undefined);

    return answer;
  }

  private async renew(name: string, data: object, preSets: CoreSiteWSPreSets, old: string): Promise<void> {
    const answer = await this.readByName(name, data, { ...preSets, acceptStale: false });
    if (JSON.stringify(answer) !== old) {
      preSets.onNewer!();
    }
  }

  private overtakeOlder(call: Call): void {
    for (const other of this.calls) {
      if (other === call) {
        return;
      }
      other.isOvertaken ||= other.id === call.id;
    }
  }

  private forgetOngoing(): void {
    this.invalidations++;
    this.ongoing.clear();
  }

  /** @param onlyCurrent An old answer doesn't count. */
  private async cachedAnswer(id: string, onlyCurrent: boolean): Promise<{ data: any; isCurrent: boolean } | undefined> {
    const [row] = await this.db.getRecords<CacheRow>(WS_CACHE_TABLE.name, { id }).catch(() => []);
    const isCurrent = !!row && row.expirationTime > Date.now();

    return row && (isCurrent || !onlyCurrent) ? { data: JSON.parse(row.data), isCurrent } : undefined;
  }

  private treatSessionError(error: unknown, token: string): void {
    // The user may have signed in again while the call was under way.
    if (!(error instanceof CoreWSError) || token !== this.token) {
      return;
    }
    const { events, eventNames } = this.services;

    if (SESSION_ERRORS.has(error.errorcode)) {
      error.loggedout = true;
      events.trigger(eventNames.SESSION_EXPIRED, { error }, this.id);
    } else if (error.errorcode === 'forcepasswordchange') {
      events.trigger(eventNames.PASSWORD_CHANGE_FORCED, { error }, this.id);
    } else if (error.errorcode === 'sitepolicynotagreed') {
      events.trigger(eventNames.SITE_POLICY_NOT_AGREED, { error }, this.id);
    }
  }
}

/** Flags are on unless they are switched off. */
function isOn(flag: boolean | number | undefined): boolean {
  return flag === undefined || !!Number(flag);
}

/** The same for the same function and parameters, whatever the order in which the parameters were written. */
function requestId(name: string, data: unknown): string {
  return `${name}:${JSON.stringify(data, (_, value) =>
    value && typeof value === 'object' && !Array.isArray(value)
      ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
      : value,
  )}`;
}

/** A build for one organisation may name it. */
export function siteNameOf(info?: Partial<CoreSiteInfoRecord>): string {
  return CoreConfigConstants.sitename || (info?.sitename ?? '');
}

export function isFeatureListed(list: string | undefined, name: string): boolean {
  return (list ?? '').split(',').some((entry) => entry.trim() === name);
}

/** Whether an address lies on a site, however either of them is written. */
export function siteContainsUrl(siteUrl: string, url: string): boolean {
  if (!/^https?:\/\//i.test(url ?? '')) {
    return false;
  }
  const address = comparableUrl(url);
  const own = comparableUrl(siteUrl);

  return address === own || (address.startsWith(own) && /^[/?#]/.test(address.slice(own.length)));
}

/** Without what may differ between two addresses of one site. */
export function comparableUrl(url: string): string {
  return url
    .trim()
    .replace(/^[a-z][a-z0-9+.-]*:\/\//i, '')
    .replace(/^www\./i, '')
    .replace(/^[^/?#]+/, (host) => host.toLowerCase())
    .replace(/\/+$/, '');
}

/** Compares the numbers of two versions, such as "3.10.2+" and "3.9": below 0, 0 or above 0. */
export function compareVersions(first: string, second: string): number {
  const numbers = (version: string): number[] => (/^\D*([\d.]+)/.exec(version)?.[1] ?? '').split('.').map(Number);
  const a = numbers(first);
  const b = numbers(second);

  for (let i = 0; i < Math.max(a.length, b.length); i++) {
    const difference = (a[i] || 0) - (b[i] || 0);
    if (difference) {
      return difference;
    }
  }

  return 0;
}
