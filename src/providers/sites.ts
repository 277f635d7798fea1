import { Injectable, inject } from '@angular/core';

import { CoreError, CoreFileErrorCode, CoreNetworkError } from '@classes/errors';
import { hashText } from '@classes/hash';
import type { CoreSiteConfigRecord, CoreSiteInfoRecord, CoreSitePublicConfigRecord } from '@classes/server';
import { CoreSite, type CoreSiteValues, comparableUrl, compareVersions, siteNameOf } from '@classes/site';
import { readSiteConfig, readSiteInfo } from '@classes/site-answers';
import { WS_CACHE_TABLE } from '@classes/site-cache';
import { USERS_TABLE } from '@classes/site-people';
import type { CoreDbTableSchema, SQLiteDB } from '@classes/sqlitedb';
import { CoreConfigConstants, type CoreDemoSite } from '@configconstants';
import { CoreSecrets } from '@platform/secrets';

import { CoreAppProvider } from './app';
import { CoreDbProvider } from './db';
import { CoreEndedLoginsProvider } from './ended-logins';
import { CoreEventsProvider } from './events';
import { CoreFileProvider } from './file';
import { CoreLoggerProvider } from './logger';
import { type CoreNextStep, CoreRestartProvider } from './restart';
import { type CoreCheckedSite, CoreSiteChecker } from './site-checker';
import { CoreSiteClocks } from './site-clocks';
import { CoreSitesFactoryProvider } from './sites-factory';
import { CoreTranslateProvider } from './translate';
import { CoreDomUtilsProvider } from './utils/dom';
import { CoreTextUtilsProvider } from './utils/text';
import { CoreUtilsProvider } from './utils/utils';
import { CoreWSProvider } from './ws';

export interface CoreSiteCheckRecord extends CoreCheckedSite {
  service: string;
}

export interface CoreUserTokenRecord {
  siteUrl: string;
  token: string;
  privateToken?: string;
}

export interface CoreStoredSiteRecord {
  id: string;
  siteUrl: string;
  siteName: string;
  fullName: string;
  avatar: string;
  badge?: number;
}

/** A table that every site's database has. */
export interface CoreSiteTableSchema extends CoreDbTableSchema {
  /**
   * The table only holds data that the server can give again, so it may be emptied to free space. Its feature registers
   * it in `start`, because the user may free space without having opened the feature.
   */
  canBeCleared?: boolean;
}

interface SiteRow {
  id: string;
  siteUrl: string;
  token: string;
  info: string;
  privateToken: string;
  config: string;
  loggedOut: number;
  clockError: number;
}

const SITES_TABLE: CoreDbTableSchema = {
  name: 'sites',
  columns: [
    { name: 'id', type: 'TEXT', primaryKey: true },
    { name: 'siteUrl', type: 'TEXT', notNull: true },
    { name: 'token', type: 'TEXT' },
    { name: 'info', type: 'TEXT' },
    { name: 'privateToken', type: 'TEXT' },
    { name: 'config', type: 'TEXT' },
    { name: 'loggedOut', type: 'INTEGER' },
    { name: 'clockError', type: 'INTEGER' },
  ],
};
const CURRENT_SITE_TABLE: CoreDbTableSchema = {
  name: 'current_site',
  columns: [
    { name: 'id', type: 'INTEGER', primaryKey: true },
    { name: 'siteId', type: 'TEXT', notNull: true },
  ],
};
/** The id of the only row in the table of the current site. */
const CURRENT_SITE_ROW = 1;
/**
 * How long the start waits before it updates the site's information, in milliseconds. By then the main menu is shown.
 */
const UPDATE_DELAY = 1000;

/** How long the login waits for each answer, in milliseconds. The user sees nothing else meanwhile. */
const LOGIN_TIMEOUT = 15000;
/** The oldest server that this application can talk to. */
const MINIMUM_RELEASE = '3.1';

/** Keeps the site accounts stored on the device, and the current session. */
@Injectable({ providedIn: 'root' })
export class CoreSitesProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly checker = inject(CoreSiteChecker);
  private readonly clocks = inject(CoreSiteClocks);
  private readonly dbProvider = inject(CoreDbProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly endedLogins = inject(CoreEndedLoginsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly file = inject(CoreFileProvider);
  private readonly factory = inject(CoreSitesFactoryProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreSitesProvider');
  private readonly restart = inject(CoreRestartProvider);
  private readonly secrets = inject(CoreSecrets);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly utils = inject(CoreUtilsProvider);
  private readonly ws = inject(CoreWSProvider);

  private readonly db: SQLiteDB = this.app.getDB();
  private readonly ready = this.db.createTablesFromSchema([SITES_TABLE, CURRENT_SITE_TABLE]);
  private readonly tableSchemas: CoreSiteTableSchema[] = [WS_CACHE_TABLE, USERS_TABLE].map((table) => ({
    ...table,
    canBeCleared: true,
  }));
  private readonly sites = new Map<string, Promise<CoreSite>>();
  private currentSite?: CoreSite;

  constructor() {
    this.ready.catch(() => undefined);
    this.clocks.corrections.subscribe(({ siteUrl, error }) =>
      this.db
        .updateRecordsWhere(SITES_TABLE.name, { clockError: error }, "rtrim(siteUrl, '/') = ?", [siteUrl])
        .catch(() => undefined),
    );
    this.events.on(CoreEventsProvider.USERS_CHANGED, ({ siteId, userIds }) =>
      this.getSite(siteId)
        .then((site) => (userIds.includes(site.getUserId()) ? this.updateSiteInfo(siteId) : undefined))
        // The next start updates it.
        .catch(() => undefined),
    );
  }

  /** Services declare the tables that they keep in every site's database, while they are being constructed. */
  registerSiteTableSchemas(schemas: CoreSiteTableSchema[]): void {
    this.tableSchemas.push(...schemas);
    // A service may be constructed long after its sites were opened, and may read its tables at once.
    this.currentSite
      ?.getDb()
      .createTablesFromSchema(schemas)
      .catch(() => undefined);
    this.sites.forEach((site) =>
      site
        .then((opened) => (opened === this.currentSite ? undefined : opened.getDb().createTablesFromSchema(schemas)))
        .catch(() => undefined),
    );
  }

  getSiteTableSchemasToClear(): string[] {
    return this.tableSchemas.filter((schema) => schema.canBeCleared).map((schema) => schema.name);
  }

  getCurrentSite(): CoreSite | undefined {
    return this.currentSite;
  }

  getCurrentSiteId(): string {
    return this.currentSite?.getId() ?? '';
  }

  getCurrentSiteUserId(): number {
    return this.currentSite?.getUserId() ?? 0;
  }

  getCurrentSiteHomeId(): number {
    return this.currentSite?.getSiteHomeId() ?? 1;
  }

  isLoggedIn(): boolean {
    return !!this.currentSite;
  }

  getDemoSiteData(text: string): CoreDemoSite | undefined {
    const name = text.trim().toLowerCase();

    return Object.hasOwn(CoreConfigConstants.demo_sites, name) ? CoreConfigConstants.demo_sites[name] : undefined;
  }

  determineService(_siteUrl: string): string {
    return CoreConfigConstants.wsservice;
  }

  /** Whether the server is too old for this client. Such accounts have to sign in again. */
  isLegacyTarnelByInfo(info?: CoreSiteInfoRecord): boolean {
    return !!info?.release && compareVersions(info.release, MINIMUM_RELEASE) < 0;
  }

  /** Gives the account with that id, or the current one. */
  async getSite(siteId?: string): Promise<CoreSite> {
    // An empty id comes from an operation that began before anybody had signed in. It must not go on in the account
    // that has been opened since.
    const id = siteId ?? this.getCurrentSiteId();
    if (!id) {
      throw new CoreError(this.translate.instant('core.notloggedin'));
    }

    return id === this.getCurrentSiteId()
      ? this.currentSite!
      : (this.sites.get(id) ?? this.rememberSite(id, this.openStoredSite(id)));
  }

  async getSiteDb(siteId?: string): Promise<SQLiteDB> {
    return (await this.getSite(siteId)).getDb();
  }

  async getSiteHomeId(siteId?: string): Promise<number> {
    return (await this.getSite(siteId)).getSiteHomeId();
  }

  async getSitesIds(): Promise<string[]> {
    return (await this.getRows('id')).map(({ id }) => id);
  }

  async getSortedSites(): Promise<CoreStoredSiteRecord[]> {
    const sites = (await this.getRows('id', 'siteUrl', 'info')).map(({ id, siteUrl, info }) => {
      const infos = readSiteInfo(this.textUtils.parseJSON(info, {}), siteUrl);

      return {
        id,
        siteUrl,
        siteName: siteNameOf(infos),
        fullName: infos?.fullname ?? '',
        avatar: infos?.userpictureurl ?? '',
      };
    });

    return sites.sort(
      (a, b) =>
        comparableUrl(a.siteUrl).localeCompare(comparableUrl(b.siteUrl)) || a.fullName.localeCompare(b.fullName),
    );
  }

  async getStoredCurrentSiteId(): Promise<string> {
    await this.ready;

    return (await this.db.getRecord<{ siteId: string }>(CURRENT_SITE_TABLE.name, { id: CURRENT_SITE_ROW })).siteId;
  }

  /** Finds out whether there is a usable site at an address, and how its users sign in. */
  async checkSite(url: string, protocol?: string): Promise<CoreSiteCheckRecord> {
    const isProtected = await this.isKnownAsProtected(url);
    const site = await this.checker.check(url, isProtected ? 'https://' : protocol).catch((error) => {
      const isUnreachable = error instanceof CoreNetworkError && error.errorcode === 'networkerror';
      throw isProtected && isUnreachable ? this.unprotected(error.message) : error;
    });

    return { ...site, service: this.determineService(site.siteUrl) };
  }

  /** Rejects, after telling the user, when the site asks for a newer application. */
  async checkRequiredMinimumVersion(config?: CoreSitePublicConfigRecord): Promise<void> {
    const wanted = config?.tool_mobile_minimumversion;

    if (wanted && compareVersions(CoreConfigConstants.versionname, wanted) < 0) {
      this.domUtils.showAlert(
        this.translate.instant('core.updaterequired'),
        this.translate.instant('core.updaterequireddesc', { $a: wanted }),
      );
      if (this.isLoggedIn()) {
        await this.logout();
      }
      throw new CoreError();
    }
  }

  async getUserToken(siteUrl: string, username: string, password: string): Promise<CoreUserTokenRecord> {
    const { token, privatetoken } = await this.ws.callAjax(
      'core_auth_create_token',
      { username: username.trim(), password, service: this.determineService(siteUrl) },
      { siteUrl, timeout: LOGIN_TIMEOUT },
    );

    if (!token) {
      throw this.ws.invalidAnswer();
    }

    return { siteUrl, token, privateToken: privatetoken };
  }

  /**
   * Stores an account and opens its session.
   *
   * @param mayOpen Rejects to leave everything as it is.
   * @param next Where the user goes on there. The caller leads there, unless the application has to begin anew.
   */
  async newSite(
    siteUrl: string,
    token: string,
    privateToken?: string,
    mayOpen?: (siteId: string, info: CoreSiteInfoRecord) => Promise<void>,
    next?: CoreNextStep,
  ): Promise<string> {
    if (!/^https:/i.test(siteUrl) && (await this.isKnownAsProtected(siteUrl))) {
      throw this.unprotected();
    }
    const [answer, offeredConfig] = await Promise.all([
      this.ws.call(siteUrl, token, 'core_site_get_info', {}, LOGIN_TIMEOUT),
      // The account works without this answer, and it is fetched again with the site's information.
      this.ws.call(siteUrl, token, 'tool_mobile_get_config', {}, LOGIN_TIMEOUT).catch(() => undefined),
    ]);
    const info = this.checkInfo(answer, siteUrl);

    const id = await this.createSiteId(siteUrl, info.username);
    await mayOpen?.(id, info).catch((error) => {
      this.endedLogins.add({ siteUrl, token, privateToken });
      throw error;
    });
    const config = info.functions.some(({ name }) => name === 'tool_mobile_get_config')
      ? readSiteConfig(offeredConfig)
      : undefined;
    await this.addSite(id, siteUrl, token, info, privateToken, config);
    await this.startSession(await this.renewSite({ id, siteUrl, token, info, privateToken, config }), false, next);

    return id;
  }

  async addSite(
    id: string,
    siteUrl: string,
    token: string,
    info: CoreSiteInfoRecord,
    privateToken = '',
    config?: CoreSiteConfigRecord,
  ): Promise<void> {
    await this.ready;
    await this.db.insertRecord(SITES_TABLE.name, {
      id,
      siteUrl,
      token: await this.secrets.encrypt(token),
      info: await this.writeInfo(info),
      privateToken: await this.secrets.encrypt(privateToken),
      config: config ? JSON.stringify(config) : '',
      loggedOut: 0,
      clockError: this.clocks.get(siteUrl).error,
    });
  }

  async updateSiteToken(siteUrl: string, username: string, token: string, privateToken = ''): Promise<void> {
    const id = await this.createSiteId(siteUrl, username);
    const site = await this.getSite(id);

    await this.db.updateRecords(
      SITES_TABLE.name,
      {
        token: await this.secrets.encrypt(token),
        privateToken: await this.secrets.encrypt(privateToken),
        loggedOut: 0,
      },
      { id },
    );
    site.token = token;
    site.privateToken = privateToken;
    site.setLoggedOut(false);
  }

  async updateSiteInfoByUrl(siteUrl: string, username: string): Promise<void> {
    await this.updateSiteInfo(await this.createSiteId(siteUrl, username));
  }

  async updateSiteInfo(siteId?: string): Promise<void> {
    const site = await this.getSite(siteId);
    const info = this.checkInfo(await site.fetchInfo(), site.getURL());
    site.setInfo(info);

    const config = site.wsAvailable('tool_mobile_get_config')
      ? await site.getConfig().then(readSiteConfig, () => site.config)
      : site.config;
    site.config = config;

    await this.db.updateRecords(
      SITES_TABLE.name,
      { info: await this.writeInfo(info), config: config ? JSON.stringify(config) : '' },
      { id: site.getId() },
    );
    this.events.trigger(CoreEventsProvider.SITE_UPDATED, {}, site.getId());
  }

  async setSiteLoggedOut(siteId: string, loggedOut: boolean): Promise<void> {
    await this.ready;
    await this.db.updateRecords(SITES_TABLE.name, { loggedOut }, { id: siteId });
    // Only accounts that were opened have an object to update.
    (await this.sites.get(siteId)?.catch(() => undefined))?.setLoggedOut(loggedOut);
  }

  /** Makes a stored account the current one, with its stored session. */
  async loadSite(siteId: string): Promise<void> {
    await this.openSession(siteId, false);
  }

  private async openSession(siteId: string, isStored: boolean): Promise<void> {
    const site = await this.getSite(siteId);
    await this.startSession(site, isStored);
    // The site may allow something else by now. Neither the session nor the first screen waits for that.
    const update = (): void =>
      void this.updateSiteInfo(siteId).catch((error) =>
        this.logger.debug('The site information could not be updated', error),
      );
    if (isStored) {
      setTimeout(update, UPDATE_DELAY);
    } else {
      update();
    }
  }

  /**
   * @param next Where the user goes on. The caller leads there, unless the application has to begin anew: then this never
   * resolves. What the user is told has to be shown before.
   */
  async logout(next: CoreNextStep = {}): Promise<void> {
    await this.endSession();
    await this.restart.restartIfDue(next);
  }

  private async endSession(): Promise<void> {
    const siteId = this.getCurrentSiteId();

    if (siteId) {
      this.currentSite = undefined;
      try {
        await this.ready;
        await this.db.deleteRecords(CURRENT_SITE_TABLE.name);
      } finally {
        this.events.trigger(CoreEventsProvider.LOGOUT, {}, siteId);
      }
    }
  }

  async restoreSession(): Promise<void> {
    this.secrets.prepare();
    let siteId: string;
    try {
      siteId = await this.getStoredCurrentSiteId();
    } catch (error) {
      if (error) {
        throw error;
      }

      return;
    }

    await this.openSession(siteId, true);
  }

  /** Removes an account with its database and its files. */
  async deleteSite(siteId: string): Promise<void> {
    // The tokens are needed to tell the server that the login has ended. An account that can't be opened is deleted all
    // the same.
    const site = await this.getSite(siteId).catch(() => undefined);
    if (siteId === this.getCurrentSiteId()) {
      await this.endSession();
    }

    await this.ready;
    await this.db.deleteRecords(SITES_TABLE.name, { id: siteId });
    this.sites.delete(siteId);
    await this.utils
      .allPromises([
        this.dbProvider.deleteDB(CoreSite.databaseName(siteId)),
        this.file.removeDir(CoreSite.folderPath(siteId)).catch((error) => {
          if (error?.code !== CoreFileErrorCode.NotFound) {
            throw error;
          }
        }),
      ])
      .catch((error) => this.logger.warn('What a deleted account had stored could not all be removed', error));
    this.events.trigger(CoreEventsProvider.SITE_DELETED, {}, siteId);
    if (site) {
      this.endedLogins.add({ siteUrl: site.getURL(), token: site.getToken(), privateToken: site.getPrivateToken() });
    }
    await this.db
      .wipeDeleted()
      .catch((error) => this.logger.warn('Deleted values may still be in the database', error));
    if (!this.isLoggedIn()) {
      await this.restart.restartIfDue({});
    }
  }

  /** Stores the configuration of a site with its account. An account that was deleted meanwhile isn't created again. */
  async storeSiteConfig(siteId: string, answer: CoreSiteConfigRecord): Promise<void> {
    const config = readSiteConfig(answer);
    await this.ready;
    await this.db.updateRecords(SITES_TABLE.name, { config: config ? JSON.stringify(config) : '' }, { id: siteId });
    const site = await this.sites.get(siteId)?.catch(() => undefined);
    if (site) {
      site.config = config;
    }
  }

  /** Gives the same id for the same user on the same site, however the address is written. */
  async createSiteId(siteUrl: string, username: string): Promise<string> {
    // Accounts of earlier versions have ids of another form. They keep them, because everything of theirs is stored
    // under them.
    const stored = (await this.getRows('id', 'siteUrl', 'info')).find(
      (row) =>
        comparableUrl(row.siteUrl) === comparableUrl(siteUrl) &&
        readSiteInfo(this.textUtils.parseJSON(row.info, {}), row.siteUrl)?.username?.toLowerCase() ===
          username.toLowerCase(),
    );
    if (stored) {
      return stored.id;
    }

    return (await hashText(`${comparableUrl(siteUrl)}\n${username.toLowerCase()}`)).slice(0, 32);
  }

  /**
   * Whether an account of the site has https. Who answers at its address without that may be anybody in the network, and
   * would get the password, and then the unsent work of the account.
   */
  private async isKnownAsProtected(url: string): Promise<boolean> {
    const rows = await this.getRows('siteUrl');

    return rows.some(({ siteUrl }) => /^https:/i.test(siteUrl) && hostOf(siteUrl) === hostOf(url));
  }

  private unprotected(reason = ''): CoreError {
    return new CoreError(`${reason} ${this.translate.instant('core.login.siteneedshttps')}`.trim());
  }

  private checkInfo(answer: unknown, siteUrl: string): CoreSiteInfoRecord {
    const info = readSiteInfo(answer, siteUrl);
    if (!info?.username || !info.functions.length) {
      throw this.ws.invalidAnswer();
    }
    if (this.isLegacyTarnelByInfo(info)) {
      throw new CoreError(this.translate.instant('core.login.invalidversion', { $a: MINIMUM_RELEASE }));
    }

    return info;
  }

  /** The key to the user's files is encrypted before it is stored, as the tokens are. */
  private async writeInfo(info: CoreSiteInfoRecord): Promise<string> {
    return JSON.stringify({ ...info, filekey: info.filekey && (await this.secrets.encrypt(info.filekey)) });
  }

  private async openStoredSite(siteId: string): Promise<CoreSite> {
    await this.ready;
    const row = await this.db.getRecord<SiteRow>(SITES_TABLE.name, { id: siteId }).catch((error) => {
      throw error ?? new CoreError(this.translate.instant('core.sitenotfound'));
    });
    const [token, privateToken, lostKey] = await Promise.all([
      this.secrets.decrypt(row.token),
      this.secrets.decrypt(row.privateToken),
      false,
    ]).catch(() => ['', '', true] as const);

    const info = readSiteInfo(this.textUtils.parseJSON(row.info, undefined), row.siteUrl);
    if (info?.filekey) {
      info.filekey = await this.secrets.decrypt(info.filekey).catch(() => undefined);
    }

    const site = this.factory.makeSite({
      id: row.id,
      siteUrl: row.siteUrl,
      token,
      privateToken,
      info,
      config: readSiteConfig(this.textUtils.parseJSON(row.config, undefined)),
      // When its token can't be decrypted the account has to sign in again. Everything else that it has stored is still
      // there.
      loggedOut: !!row.loggedOut || lostKey,
      clockError: row.clockError ?? 0,
    });
    await this.createSiteTables(site);

    return site;
  }

  /** Updates the object of an account that signs in again, because others keep that object. */
  private async renewSite(values: CoreSiteValues & { info: CoreSiteInfoRecord }): Promise<CoreSite> {
    const known = await this.sites.get(values.id)?.catch(() => undefined);
    if (known?.getURL() === values.siteUrl) {
      known.setInfo(values.info);
      known.config = values.config;
      known.token = values.token;
      known.privateToken = values.privateToken;
      known.setLoggedOut(false);

      return known;
    }

    const site = this.factory.makeSite(values);

    return this.rememberSite(
      values.id,
      this.createSiteTables(site).then(() => site),
    );
  }

  /** Keeps the account while it is still being opened, so that a service that is made meanwhile can add its tables. */
  private rememberSite(siteId: string, opening: Promise<CoreSite>): Promise<CoreSite> {
    this.sites.set(siteId, opening);
    opening.catch(() => this.sites.delete(siteId));

    return opening;
  }

  private async createSiteTables(site: CoreSite): Promise<void> {
    await site.getDb().createTablesFromSchema(this.tableSchemas);
  }

  private async startSession(site: CoreSite, isStored = false, next: CoreNextStep = {}): Promise<void> {
    if (this.currentSite && this.currentSite !== site) {
      await this.logout({ ...next, siteId: site.getId() });
      isStored = false;
    }
    this.currentSite = site;
    if (!isStored) {
      await this.db.insertRecord(CURRENT_SITE_TABLE.name, { id: CURRENT_SITE_ROW, siteId: site.getId() });
    }
    this.events.trigger(CoreEventsProvider.LOGIN, {}, site.getId());
  }

  /** Reads only the given fields, because some of them can be large, and the start reads the ids of all accounts. */
  private async getRows<K extends keyof SiteRow & string>(...fields: K[]): Promise<Pick<SiteRow, K>[]> {
    await this.ready;

    return this.db.getRecords(SITES_TABLE.name, null, '', fields.join(','));
  }
}

/** @param url May lack the protocol. */
function hostOf(url: string): string {
  return comparableUrl(url).replace(/(:(80|443))?([/?#].*)?$/s, '');
}
