import { CoreConfigConstants } from '@configconstants';
import type { CoreAppProvider } from '@providers/app';
import type { CoreDbProvider } from '@providers/db';
import type { CoreEventsProvider } from '@providers/events';
import type { CoreFileProvider } from '@providers/file';
import type { CoreSiteBrowser, CoreSiteWindow } from '@providers/site-browser';
import type { CoreSiteClocks } from '@providers/site-clocks';
import type { CoreUploadOptions, CoreWSProvider } from '@providers/ws';

import { CoreFileErrorCode, CoreWSError, SESSION_ERRORS, isRefusal, needsUser } from './errors';
import { dropNull } from './missing';
import type { CoreParams } from './params';
import type {
  CoreSiteConfigRecord,
  CoreSiteInfoRecord,
  CoreSitePublicConfigRecord,
  ServerAnswer,
  ServerFunctionName,
  ServerParams,
} from './server';
import { type CoreAnswerFilter, CoreSiteCache, type CoreSiteWSPreSets, USUAL_FREQUENCY } from './site-cache';
import type { CoreSiteClock } from './site-clock';
import { CoreSitePeople, type CoreSitePerson } from './site-people';
import { CoreSiteSilence, StillSilentError } from './site-silence';
import type { SQLiteDB } from './sqlitedb';

export type { CoreAnswerFilter, CoreSiteWSPreSets } from './site-cache';

export interface CoreSiteCallOptions {
  /** How long to wait for the site, in milliseconds. */
  timeout?: number;
  /** The site carries out calls with the same id only once, however often they are sent. */
  callid?: string;
  /**
   * The earlier values of the changed parameters. When they were changed elsewhere since, the site refuses the call.
   */
  original?: object;
}

export interface CoreSiteValues {
  id: string;
  siteUrl: string;
  token: string;
  info?: CoreSiteInfoRecord;
  privateToken?: string;
  config?: CoreSiteConfigRecord;
  loggedOut?: boolean;
  /** How far the device's clock was ahead of the site's when they were last compared, in milliseconds. */
  clockError?: number;
}

export interface CoreSiteServices {
  app: CoreAppProvider;
  db: CoreDbProvider;
  events: CoreEventsProvider;
  file: CoreFileProvider;
  ws: CoreWSProvider;
  browser: CoreSiteBrowser;
  clocks: CoreSiteClocks;
  /** The class of `events`, for the names of its events. This class must not import it. */
  eventNames: typeof CoreEventsProvider;
}

/** A stored site account with its session. */
export class CoreSite {
  /**
   * How long a stored answer counts as current, in milliseconds. What a screen shows has `FREQUENCY_ALWAYS` by itself.
   * Longer times are for what nobody can see changing, and for what no screen shows.
   */
  static readonly FREQUENCY_ALWAYS = USUAL_FREQUENCY;
  static readonly FREQUENCY_OFTEN = 120000;
  static readonly FREQUENCY_USUALLY = 420000;
  static readonly FREQUENCY_SOMETIMES = 3600000;
  static readonly FREQUENCY_RARELY = 43200000;

  readonly id: string;
  token: string;
  privateToken?: string;
  infos?: CoreSiteInfoRecord;
  config?: CoreSiteConfigRecord;
  readonly clock: CoreSiteClock;

  private readonly siteUrl: string;
  private loggedOut: boolean;
  /** When the user last did what the site had asked for, such as signing in again, by `performance.now()`. */
  private renewedAt = 0;
  private readonly db: SQLiteDB;
  private readonly cache: CoreSiteCache;
  private readonly people: CoreSitePeople;
  private readonly silence = new CoreSiteSilence(() => {
    const { events, eventNames } = this.services;
    events.trigger(eventNames.SITE_ANSWERS_AGAIN, {}, this.id);
  });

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
    this.clock = services.clocks.get(this.siteUrl, values.clockError);
    this.cache = new CoreSiteCache(this.db, this.clock);
    this.people = new CoreSitePeople(this.db, (userIds) => {
      const { events, eventNames } = services;
      events.trigger(eventNames.USERS_CHANGED, { userIds }, this.id);
    });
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

  /** Changes the record in place, because callers keep it. */
  setInfo(info: CoreSiteInfoRecord): void {
    if (this.infos) {
      Object.keys(this.infos).forEach((name) => delete this.infos![name as keyof CoreSiteInfoRecord]);
      Object.assign(this.infos, info);
    } else {
      this.infos = info;
    }
  }

  /** What time it is at the site, in milliseconds. */
  now(): number {
    return this.clock.now();
  }

  /**
   * Whether the end of something has passed and the device has to go by that, because it can't ask the site, which may
   * make exceptions.
   *
   * @param end In seconds; 0 for never.
   */
  hasEnded(end = 0): boolean {
    return !!end && end * 1000 < this.now() && !this.services.app.isOnline();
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

  /** The site takes calls of the account again, also those that it has refused since they were sent. */
  noteRenewal(): void {
    this.renewedAt = performance.now();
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

  /** A feature that the site doesn't mention is available. */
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

  /** Whether this is the address of the site itself and not of something on it. */
  isRootUrl(url: string): boolean {
    return comparableUrl(url) === comparableUrl(this.siteUrl);
  }

  /** Reads with a function of the server, or from its stored answer where the pre-sets allow that. */
  async read<N extends ServerFunctionName>(
    name: N,
    ...[data, preSets]: CoreParams<ServerParams<N>, [preSets?: CoreSiteWSPreSets]>
  ): Promise<ServerAnswer<N>> {
    return dropNull(await this.readByName(name, data, preSets));
  }

  /**
   * Gives the answer as the site has written it, with null where it says so.
   *
   * @param name Known at run time only.
   * @param find Looks among other stored answers, when there is none to this request and the site is silent.
   */
  async readByName(
    name: string,
    data: object = {},
    preSets: CoreSiteWSPreSets = {},
    find?: () => Promise<unknown>,
  ): Promise<any> {
    const ask = (): Promise<unknown> => this.sendCall(name, { ...data, ...preSets.unstored }, preSets);
    if (this.isSilent) {
      try {
        return await this.cache.read(name, data, preSets, () => this.silence.probe(ask));
      } catch (error) {
        if (!(error instanceof StillSilentError)) {
          throw error;
        }
        // No stored answer to this request can take its place.
        const found = await find?.();
        if (found) {
          return found;
        }
      }
    }

    return this.cache.read(name, data, preSets, ask);
  }

  /**
   * Reads something that other stored answers may hold as well, such as an entry of a list that was never opened by
   * itself. That is shown first, and without a connection.
   *
   * @param find Looks for it among the stored answers.
   * @param isFurther It is a further page of a list, and `find` knows the whole list. Pages that were seen on different
   * days don't go on from one another, so without the site they are not used.
   */
  async readOrFind<N extends ServerFunctionName, Found = ServerAnswer<N>>(
    name: N,
    data: ServerParams<N>,
    preSets: CoreSiteWSPreSets,
    find: () => Promise<Found | undefined>,
    isFurther = false,
  ): Promise<ServerAnswer<N> | Found> {
    const { onNewer, ...strict } = preSets;
    const takesOld = !!onNewer || !!preSets.lastKnown;
    const findOld = async (): Promise<Found | undefined> => {
      const old = await find();
      if (old) {
        preSets.onStored?.(false, 0);
      }

      return old;
    };
    const isAway = isFurther && (this.isSilent || !this.services.app.isOnline());
    const found = isAway || (takesOld && !(await this.cache.get(name, data))) ? await findOld() : undefined;
    if (found) {
      if (onNewer) {
        void this.readByName(name, data, strict).then(onNewer, (error) => isRefusal(error) && onNewer());
      }

      return found;
    }
    const inNeed = preSets.emergencyCache === false ? undefined : findOld;
    try {
      return dropNull(await this.readByName(name, data, preSets, inNeed));
    } catch (error) {
      const stored = isRefusal(error) ? undefined : await inNeed?.();
      if (!stored) {
        throw error;
      }

      return stored;
    }
  }

  /**
   * Reads a list for the sake of one entry. A stored list may be older than the entry, so the site is asked when it isn't
   * there.
   */
  async readEntry<N extends ServerFunctionName, T>(
    name: N,
    data: ServerParams<N>,
    preSets: CoreSiteWSPreSets = {},
    find: (answer: ServerAnswer<N>) => T | undefined,
  ): Promise<T | undefined> {
    let isStored = false;
    const onStored: CoreSiteWSPreSets['onStored'] = (...when) => {
      isStored = true;
      preSets.onStored?.(...when);
    };
    const found = find(dropNull(await this.readByName(name, data, { ...preSets, onStored })));
    if (found || !isStored || preSets.lastKnown) {
      return found;
    }

    return find(dropNull(await this.readByName(name, data, { ...preSets, onNewer: undefined, getFromCache: false })));
  }

  /** Whether the site hasn't answered lately. Then nobody should wait for it without need. */
  get isSilent(): boolean {
    return this.silence.isSilent;
  }

  /** Calls a function that changes something on the site. Neither is a stored answer used, nor is the answer stored. */
  async call<N extends ServerFunctionName>(
    name: N,
    ...[data, options]: CoreParams<ServerParams<N>, [options?: CoreSiteCallOptions]>
  ): Promise<ServerAnswer<N>> {
    return dropNull(await this.callByName(name, data, options));
  }

  /**
   * Gives the answer as the site has written it, with null where it says so.
   *
   * @param name Known at run time only.
   */
  async callByName(name: string, data: object = {}, options: CoreSiteCallOptions = {}): Promise<any> {
    const answer = await this.sendCall(name, data, options);
    const { events, eventNames } = this.services;
    events.trigger(eventNames.SITE_HAS_TAKEN, {}, this.id);

    return answer;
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

  /**
   * Marks the answers of a function stale. They stay, for the time when the site can't be reached.
   *
   * @param params Only answers to requests that had these parameters; they may have had others too.
   */
  invalidate<N extends ServerFunctionName>(name: N, params?: Partial<ServerParams<N>>): Promise<void> {
    return this.cache.invalidate(name, params);
  }

  /** @param name Known at run time only. */
  invalidateByName(name: string, params?: object): Promise<void> {
    return this.cache.invalidate(name, params);
  }

  /** @param key The `cacheKey` that a script of the site has given its requests. */
  invalidateWsCacheForKey(key: string): Promise<void> {
    return this.cache.invalidateKey(key);
  }

  /** @param prefix What the `cacheKey` begins with that a script of the site has given its requests. */
  invalidateWsCacheForKeyStartingWith(prefix: string): Promise<void> {
    return this.cache.invalidateKeysStartingWith(prefix);
  }

  invalidateWsCache(): Promise<void> {
    return this.cache.invalidateAll();
  }

  /**
   * Puts a change that the site has accepted into the stored answers, so that the user still sees it without a
   * connection. Other answers may depend on the change, and have to be marked stale as well.
   *
   * @param data Only answers to requests that had these parameters. They may have had others, too, such as the page,
   * the order or the group of a list: a change may belong into any of them.
   * @param amend Also gets the parameters of the request.
   */
  amendWsCache<N extends ServerFunctionName>(
    name: N,
    data: Partial<ServerParams<N>>,
    amend: (answer: ServerAnswer<N>, request: ServerParams<N>) => void,
  ): Promise<void> {
    return this.cache.amend(name, data, (answer, request) => amend(dropNull(answer), request));
  }

  /** Gives the stored answer, however old it is. The site isn't asked. */
  async getStoredAnswer<N extends ServerFunctionName>(
    name: N,
    data: ServerParams<N>,
  ): Promise<ServerAnswer<N> | undefined> {
    return dropNull(await this.cache.get(name, data));
  }

  /** All stored answers of a function, whatever they were asked with. */
  async getStoredAnswers<N extends ServerFunctionName>(name: N): Promise<ServerAnswer<N>[]> {
    return dropNull(await this.cache.getAll(name));
  }

  /**
   * Looks in all stored answers of a function.
   *
   * @param find Gives what an answer has of the thing that is wanted.
   */
  async findInStoredAnswers<N extends ServerFunctionName, T>(
    name: N,
    find: (answer: ServerAnswer<N>) => T | undefined,
  ): Promise<T | undefined> {
    for (const answer of await this.getStoredAnswers(name)) {
      const found = find(answer);
      if (found) {
        return found;
      }
    }

    return undefined;
  }

  /** Stores an answer that has come together with others, as if it had been asked for alone. */
  storeInWsCache<N extends ServerFunctionName>(name: N, data: ServerParams<N>, answer: ServerAnswer<N>): Promise<void> {
    return this.cache.store(name, data, answer);
  }

  /** Deletes stored answers, which can then no longer be read without a connection. */
  deleteFromWsCache(isMeant: CoreAnswerFilter): Promise<void> {
    return this.cache.delete(isMeant);
  }

  /**
   * Deletes pages of a list that were seen before all of it was downloaded. They are older, and would be shown in place
   * of the download.
   *
   * @param isPage Tells them by their request.
   */
  forgetPages<N extends ServerFunctionName>(name: N, isPage: (request: ServerParams<N>) => boolean): Promise<void> {
    return this.cache.delete((other, request) => other === name && isPage(request));
  }

  /** Gives the name and picture of a user from any answer of the site. The site isn't asked. */
  findPerson(userId: number): Promise<CoreSitePerson | undefined> {
    return this.people.find(userId);
  }

  /** Reads what the server says about the site and the user. It always asks the site. */
  fetchInfo(): Promise<CoreSiteInfoRecord> {
    return this.call('core_site_get_info');
  }

  getConfig(): Promise<CoreSiteConfigRecord> {
    return this.call('tool_mobile_get_config');
  }

  getPublicConfig(timeout?: number): Promise<CoreSitePublicConfigRecord> {
    return this.silence.watchCall(
      this.services.ws.callAjax('tool_mobile_get_public_config', {}, { siteUrl: this.siteUrl, timeout }),
    );
  }

  async getDocsUrl(page = ''): Promise<string> {
    return `${this.siteUrl}/help${page && `/${page}`}`;
  }

  /**
   * Asks for something small that each site answers. Whatever else answers in its place, such as a login page, fails.
   *
   * @param patience In milliseconds.
   */
  canBeReached(patience: number): Promise<boolean> {
    return this.getPublicConfig(patience).then(
      () => true,
      () => false,
    );
  }

  /** Loads something with the login of the account. What isn't the site's gets no login. */
  fetch(url: string, options: RequestInit & { headers?: Record<string, string> } = {}): Promise<Response> {
    return this.containsUrl(url)
      ? fetch(this.toOwnAddress(url).href, {
          ...options,
          headers: { ...options.headers, Authorization: `Bearer ${this.token}` },
        })
      : fetch(url, options);
  }

  /**
   * Gives an address from which the web view can show a file of the site. Pages get no key, because their author could
   * read it there and open all files of the user.
   */
  getFileUrl(url: string): string {
    if (!this.infos?.filekey || !siteContainsUrl(`${this.siteUrl}/pluginfile`, url) || isPage(url)) {
      return url;
    }
    const address = this.toOwnAddress(url);
    address.searchParams.set('filekey', this.infos.filekey);

    return address.href;
  }

  /** An address that signs the account in and then shows `url`; `url` itself when there is none. */
  async getAutoLoginUrl(url: string, _showModal = true): Promise<string> {
    if (!this.privateToken || !this.containsUrl(url) || !this.services.app.isOnline()) {
      return url;
    }
    try {
      const { autologinurl, key } = await this.call('tool_mobile_create_autologin_key', {
        privatetoken: this.privateToken,
      });
      const { href } = new URL(autologinurl, `${this.siteUrl}/`);
      // The key signs the user in, so it must not be sent to another site.
      if (!this.containsUrl(href)) {
        return url;
      }
      const address = this.toOwnAddress(href);
      address.searchParams.set('userid', String(this.getUserId()));
      address.searchParams.set('key', key);
      address.searchParams.set('urltogo', this.toOwnAddress(url).href);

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

  /** In bytes. */
  async getSpaceUsage(): Promise<number> {
    return this.services.file.getFolderSize(CoreSite.folderPath(this.id)).catch((error) => {
      if (error?.code === CoreFileErrorCode.NotFound) {
        return 0;
      }
      throw error;
    });
  }

  deleteFolder(): Promise<void> {
    return this.services.file.removeDir(CoreSite.folderPath(this.id));
  }

  /**
   * Makes an address on the site ready for a request that carries a login. Old texts may name it without encryption, which
   * would show the login to everybody on the network.
   */
  private toOwnAddress(url: string): URL {
    const address = new URL(url);
    address.protocol = new URL(this.siteUrl).protocol;

    return address;
  }

  private async sendCall(name: string, data: object, options: CoreSiteCallOptions): Promise<unknown> {
    const { timeout, callid, original } = options;
    const { token } = this;
    const askedAt = performance.now();
    try {
      const answer = await this.silence.watchCall(
        this.services.ws.callByName(this.siteUrl, token, name, data, timeout, callid, original),
      );
      await this.people.learnFrom(answer, askedAt);

      return answer;
    } catch (error) {
      if (needsUser(error) && askedAt < this.renewedAt) {
        return this.sendCall(name, data, options);
      }
      this.treatSessionError(error, token);
      throw error;
    }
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

/** The name of the site. A build for one organisation may have a fixed one. */
export function siteNameOf(info?: Partial<CoreSiteInfoRecord>): string {
  return CoreConfigConstants.sitename || (info?.sitename ?? '');
}

export function isFeatureListed(list: string | undefined, name: string): boolean {
  return (list ?? '').split(',').some((entry) => entry.trim() === name);
}

/** Whether an address belongs to a site, in whatever way the two are written. */
export function siteContainsUrl(siteUrl: string, url: string): boolean {
  if (!/^https?:\/\//i.test(url ?? '') || !URL.canParse(url)) {
    return false;
  }
  // The web view resolves ".." in paths: "/school/../other" is outside of "/school".
  const address = comparableUrl(new URL(url).href);
  const own = comparableUrl(URL.canParse(siteUrl) ? new URL(siteUrl).href : siteUrl);

  return address === own || (address.startsWith(own) && /^[/?#]/.test(address.slice(own.length)));
}

/** Whether a web view would open the file as a page of its own, with scripts and links. */
export function isPage(url: string): boolean {
  return /\.([xs]?html?|xht|xml)$/i.test(new URL(url).pathname);
}

/** Leaves out what may differ between two ways to write the address of one site. */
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
