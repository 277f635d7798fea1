import { Injectable, Injector, inject } from '@angular/core';

import type { SQLiteDB, SQLiteDBStatement } from '@classes/sqlitedb';
import { CoreConfigConstants } from '@configconstants';
import { type LegacyRecord, type LegacyStore, LegacyStores } from '@platform/legacy-stores';
import { CoreSecrets } from '@platform/secrets';

import { CoreAppProvider } from './app';
import { CoreConfigProvider } from './config';
import { CoreCronDelegate } from './cron';
import { lazyService } from './features';
import { CoreLocalNotificationsProvider } from './local-notifications';
import { CoreLoggerProvider } from './logger';
import { CoreSitesProvider } from './sites';
import { CoreSyncProvider } from './sync';
import { VERSION_APPLIED } from './updates';
import { CoreUtilsProvider } from './utils/utils';

export interface CoreLegacyFieldRule {
  name: string;
  newName?: string;
  /** How the value is stored: a record as JSON, a date in milliseconds, a boolean as 1 or 0; "any" decides by value. */
  type?: 'object' | 'date' | 'boolean' | 'any';
  delete?: boolean;
}

/** How a table of the previous generation is copied. */
export interface CoreLegacyTableMap {
  name: string;
  newName?: string;
  fields?: CoreLegacyFieldRule[];
  /** Only these fields are kept, by their new names. */
  filterFields?: string[];
  /**
   * Nothing of today reads the records, and only the previous generation knew their fields. They are kept whole, in a
   * table that is made for them.
   */
  isUnread?: boolean;
}

/** What the calendar offers for moving the reminders of its earlier versions. */
export interface CoreUpdateCalendar {
  /** In minutes before the event: what earlier versions used unless the user chose something else. */
  defaultNotificationTime: number;
  getAllEventsFromLocalDb(siteId: string): Promise<{ id: number; timestart: number; notificationtime?: number }[]>;
  getEventReminders(eventId: number, siteId: string): Promise<{ time: number }[]>;
  addEventReminder(event: { id: number; timestart: number }, time: number, siteId: string): Promise<unknown>;
}

/** Begins the names of the settings that say which stores have been copied. */
const COPIED = 'legacy_copied_';

const renamed = (name: string, newName: string): CoreLegacyFieldRule => ({ name, newName });
const dropped = (name: string): CoreLegacyFieldRule => ({ name, delete: true });

const APP_STORE = 'TarnelMobile';
const APP_TABLES: CoreLegacyTableMap[] = [
  { name: 'config', newName: 'core_config', fields: [{ name: 'value', type: 'any' }] },
  { name: 'cron' },
  { name: 'current_site', fields: [renamed('siteid', 'siteId')] },
  {
    name: 'desktop_local_notifications',
    fields: [
      { name: 'data', type: 'object' },
      { name: 'triggered', type: 'boolean' },
    ],
    filterFields: ['id', 'title', 'text', 'at', 'data', 'triggered'],
  },
  {
    name: 'files_queue',
    newName: 'filepool_files_queue',
    fields: [{ name: 'isexternalfile', type: 'boolean' }, { name: 'links', type: 'object' }, dropped('sortorder')],
  },
  { name: 'notification_components' },
  { name: 'notification_sites' },
  { name: 'notifications_triggered' },
  {
    name: 'sites',
    fields: [
      renamed('siteurl', 'siteUrl'),
      { name: 'infos', newName: 'info', type: 'object' },
      renamed('privatetoken', 'privateToken'),
      { name: 'config', type: 'object' },
      renamed('loggedout', 'loggedOut'),
    ],
  },
];

const SITE_TABLES: CoreLegacyTableMap[] = [
  { name: 'check_updates_times', fields: [renamed('courseid', 'courseId')] },
  {
    name: 'course_status',
    fields: [
      renamed('previous', 'previousStatus'),
      renamed('downloadtime', 'downloadTime'),
      renamed('previousdownloadtime', 'previousDownloadTime'),
    ],
  },
  {
    name: 'filepool',
    newName: 'filepool_files',
    fields: [
      { name: 'stale', type: 'boolean' },
      renamed('downloaded', 'downloadTime'),
      { name: 'isexternalfile', type: 'boolean' },
    ],
  },
  { name: 'files_links', newName: 'filepool_files_links', fields: [dropped('componentAndId')] },
  {
    name: 'filepool_packages',
    fields: [
      renamed('downloadtime', 'downloadTime'),
      renamed('previousdownloadtime', 'previousDownloadTime'),
      renamed('revision', 'extra'),
      dropped('timemodified'),
    ],
  },
  {
    name: 'tq_emulator_last_received_notification',
    newName: 'core_emulator_last_received_notification',
    filterFields: ['component', 'id', 'timecreated'],
  },
  {
    name: 'questions',
    isUnread: true,
    fields: [renamed('componentId', 'componentid'), dropped('componentAndAttempt'), dropped('componentAndComponentId')],
  },
  {
    name: 'question_answers',
    isUnread: true,
    fields: [
      renamed('componentId', 'componentid'),
      dropped('componentAndAttempt'),
      dropped('componentAndComponentId'),
      dropped('componentAndAttemptAndQuestion'),
    ],
  },
  { name: 'sync' },
  { name: 'users' },
  { name: 'wscache', fields: [{ name: 'data', type: 'object' }, renamed('expirationtime', 'expirationTime')] },
];

/**
 * Brings stored data up to the running version: once what the previous generation of the application left behind, and
 * after each update what it asks for.
 */
@Injectable({ providedIn: 'root' })
export class CoreUpdateManagerProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly config = inject(CoreConfigProvider);
  private readonly getFilepool = lazyService(() => import('./filepool').then((m) => m.CoreFilepoolProvider));
  private readonly injector = inject(Injector);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreUpdateManagerProvider');
  private readonly secrets = inject(CoreSecrets);
  private readonly sites = inject(CoreSitesProvider);
  private readonly stores = inject(LegacyStores);
  private readonly utils = inject(CoreUtilsProvider);

  private readonly appTables = [...APP_TABLES];
  private readonly siteTables = [...SITE_TABLES];
  private readonly componentNames = new Map<string, string>();
  private readonly tableOwners: (() => Promise<unknown>)[] = [];
  private calendar?: CoreUpdateCalendar;

  /** Features register what they have to bring along while they are being constructed. */
  registerAppTableMigration(table: CoreLegacyTableMap): void {
    this.appTables.push(table);
  }

  registerAppTablesMigration(tables: CoreLegacyTableMap[]): void {
    this.appTables.push(...tables);
  }

  registerSiteTableMigration(table: CoreLegacyTableMap): void {
    this.siteTables.push(table);
  }

  registerSiteTablesMigration(tables: CoreLegacyTableMap[]): void {
    this.siteTables.push(...tables);
  }

  /** @param getOwner Makes the service that declares tables into which records are copied. They have to be there before. */
  registerTableOwner(getOwner: () => Promise<unknown>): void {
    this.tableOwners.push(getOwner);
  }

  registerLocalNotifComponentMigration(oldName: string, newName: string): void {
    this.componentNames.set(oldName, newName);
  }

  registerCalendar(calendar: CoreUpdateCalendar): void {
    this.calendar = calendar;
  }

  async load(): Promise<void> {
    const running = CoreConfigConstants.versioncode;
    let applied = Number(await this.config.get(VERSION_APPLIED, 0));

    if (!applied) {
      applied = await this.migrateAllDBs();
      await this.migrateLocalNotificationsComponents();
    }

    const isDue = (version: number): boolean => running >= version && applied > 0 && applied < version;
    const steps = [
      isDue(2013) && this.migrateFileExtensions(),
      isDue(2017) && this.setCalendarDefaultNotifTime(),
      isDue(2017) && this.setSitesConfig(),
      isDue(3500) && this.logoutLegacySites(),
    ].filter((step) => !!step);

    try {
      await this.utils.allPromises(steps);
      if (applied !== running) {
        const stored = this.config.set(VERSION_APPLIED, running);
        if (applied) {
          await stored;
        } else {
          // Somebody new has nothing that could be brought up to date twice, and the first screen needn't wait.
          stored.catch(() => undefined);
        }
      }
    } catch (error) {
      this.logger.error(`Error applying update from ${applied} to ${running}`, error);
    }
  }

  /**
   * Copies the stores of the previous generation and gives the version that it had applied, 0 for none. That version is
   * stored only when all is copied: a start that is cut short begins again.
   */
  private async migrateAllDBs(): Promise<number> {
    const store = await this.stores.open(APP_STORE);
    if (!store) {
      return 0;
    }
    // Their constructors create the tables.
    [CoreCronDelegate, CoreLocalNotificationsProvider, CoreSyncProvider].forEach((owner) =>
      this.injector.get(owner as never),
    );
    await Promise.all([this.getFilepool(), ...this.tableOwners.map((getOwner) => getOwner())]);

    let applied = 0;
    await this.copyStore(APP_STORE, store, this.app.getDB(), this.appTables);
    for await (const records of store.read('config')) {
      applied = Number(records.find(({ name }) => name === VERSION_APPLIED)?.['value'] ?? applied);
    }
    store.close();

    const siteIds = await this.sites.getSitesIds();
    await this.utils.allPromises(siteIds.map((siteId) => this.migrateSiteDB(siteId)));

    if (applied) {
      await this.config.set(VERSION_APPLIED, applied);
    }

    return applied;
  }

  private async migrateSiteDB(siteId: string): Promise<void> {
    const name = `Site-${siteId}`;
    const store = await this.stores.open(name);

    if (store) {
      await this.copyStore(name, store, await this.sites.getSiteDb(siteId), this.siteTables);
      store.close();
    }
    await (await this.getFilepool()).takeOverEarlierFiles(siteId);
  }

  /** What was copied at an earlier start has been worked with since. */
  private async copyStore(name: string, store: LegacyStore, db: SQLiteDB, tables: CoreLegacyTableMap[]): Promise<void> {
    if (!(await this.config.get(COPIED + name, 0))) {
      await this.migrateDB(store, db, tables);
      await this.config.set(COPIED + name, 1);
    }
  }

  private async migrateDB(store: LegacyStore, db: SQLiteDB, tables: CoreLegacyTableMap[]): Promise<void> {
    await this.utils.allPromises(
      tables.map(async (table) => {
        try {
          await this.migrateTable(store, db, table);
        } catch (error) {
          this.logger.error(`Error migrating table ${table.name} to ${table.newName ?? table.name}: `, error);
          // With more space the next start can do it.
          if ((error as { errorcode?: string })?.errorcode === 'diskfull') {
            throw error;
          }
        }
      }),
    );
  }

  private async migrateTable(store: LegacyStore, db: SQLiteDB, table: CoreLegacyTableMap): Promise<void> {
    const target = table.newName ?? table.name;
    if (table.isUnread) {
      return this.keepTable(store, db, table, target);
    }
    let columns: Set<string> | undefined;

    for await (const records of store.read(table.name)) {
      columns ??= new Set(
        (await db.getRecordsSql('SELECT name FROM pragma_table_info(?)', [target])).map(({ name }) => name),
      );
      const wanted = records.filter((record) => table.name !== 'config' || record['name'] !== VERSION_APPLIED);
      const converted = await Promise.all(wanted.map((record) => this.convert(record, table)));
      // A field that has no place any more must not cost the rest of its record.
      const rows = columns.size ? converted.map((record) => pick(record, columns!)) : converted;

      await db.insertRecords(target, rows).catch((error) => this.insertOneByOne(db, target, rows, error));
    }
  }

  private async keepTable(store: LegacyStore, db: SQLiteDB, table: CoreLegacyTableMap, target: string): Promise<void> {
    const columns = new Set<string>();

    for await (const records of store.read(table.name)) {
      const converted = await Promise.all(records.map((record) => this.convert(record, table)));
      const rows = converted.map((record) =>
        Object.fromEntries(
          // The names may be words of SQL.
          Object.entries(record).map(([name, value]) => [
            `"${name.replaceAll('"', '""')}"`,
            convertValue(value, 'any'),
          ]),
        ),
      );
      const added = [...new Set(rows.flatMap(Object.keys))].filter((name) => !columns.has(name));
      const statements = columns.size
        ? added.map((name) => `ALTER TABLE ${target} ADD COLUMN ${name}`)
        : // What is there is the half that a start was copying when it was cut short.
          [`DROP TABLE IF EXISTS ${target}`, `CREATE TABLE ${target} (${added.join(', ')})`];
      await db.executeBatch([
        ...statements.map((sql): SQLiteDBStatement => [sql]),
        ...rows.map((row) => db.getSqlInsertQuery(target, row)),
      ]);
      added.forEach((name) => columns.add(name));
    }
  }

  /** A record that the table refuses must not cost the others. */
  private async insertOneByOne(db: SQLiteDB, table: string, rows: LegacyRecord[], reason: any): Promise<void> {
    let refused = 0;
    for (const row of reason?.errorcode === 'diskfull' ? [] : rows) {
      await db.insertRecord(table, row).catch(() => refused++);
    }

    if (refused === rows.length || reason?.errorcode === 'diskfull') {
      throw reason;
    }
    this.logger.error(`${refused} records of table ${table} could not be migrated`, reason);
  }

  private async convert(
    legacy: LegacyRecord,
    { name, fields = [], filterFields }: CoreLegacyTableMap,
  ): Promise<LegacyRecord> {
    const record = { ...legacy };

    for (const rule of fields) {
      if (rule.name in record) {
        record[rule.name] = convertValue(record[rule.name], rule.type);
        if (rule.newName) {
          record[rule.newName] = record[rule.name];
          delete record[rule.name];
        }
      }
      if (rule.delete) {
        delete record[rule.newName ?? rule.name];
      }
    }
    for (const field of Object.keys(record)) {
      if (field.startsWith('$') || (filterFields?.length && !filterFields.includes(field))) {
        delete record[field];
      }
    }
    if (name === 'sites') {
      // They stood there in the clear.
      record['token'] = await this.secrets.encrypt(record['token'] ?? '');
      record['privateToken'] = await this.secrets.encrypt(record['privateToken'] ?? '');
    }

    return record;
  }

  private async migrateLocalNotificationsComponents(): Promise<void> {
    const notifications = this.injector.get(CoreLocalNotificationsProvider);

    if (notifications.isAvailable()) {
      await Promise.all(
        Array.from(this.componentNames, ([oldName, newName]) =>
          notifications
            .updateComponentName(oldName, newName)
            .catch((error) =>
              this.logger.error(`Error migrating local notif component from ${oldName} to ${newName}: `, error),
            ),
        ),
      );
    }
  }

  private async migrateFileExtensions(): Promise<void> {
    const filepool = await this.getFilepool();
    const siteIds = await this.sites.getSitesIds();

    await this.utils.allPromises([
      ...siteIds.map((siteId) => filepool.fillMissingExtensionInFiles(siteId)),
      filepool.treatExtensionInQueue(),
    ]);
  }

  /** The default time of reminders can be chosen now: those that used the old fixed one follow the choice. */
  private async setCalendarDefaultNotifTime(): Promise<void> {
    const calendar = this.calendar;
    if (!calendar || !this.injector.get(CoreLocalNotificationsProvider).isAvailable()) {
      return;
    }

    await this.forEachSite(async (siteId) => {
      const now = (await this.sites.getSite(siteId)).now() / 1000;
      const events = await calendar.getAllEventsFromLocalDb(siteId);

      await this.utils.allPromises(
        events.map(async (event) => {
          const minutes = event.notificationtime ?? 0;
          const time = minutes === calendar.defaultNotificationTime ? -1 : event.timestart - minutes * 60;
          if (minutes <= 0 || (time !== -1 && time < now)) {
            return;
          }
          // The step runs again when another one fails beside it.
          const reminders = await calendar.getEventReminders(event.id, siteId);
          if (!reminders.some((reminder) => reminder.time === time)) {
            await calendar.addEventReminder(event, time, siteId);
          }
        }),
      );
    });
  }

  /** Accounts keep the configuration of their site. Only the account that is about to be opened is waited for. */
  private async setSitesConfig(): Promise<void> {
    const current = await this.sites.getStoredCurrentSiteId().catch(() => '');

    for (const siteId of await this.sites.getSitesIds()) {
      const stored = this.setSiteConfig(siteId).catch((error) =>
        this.logger.debug('A site gave no configuration', error),
      );
      if (siteId === current) {
        await stored;
      }
    }
  }

  private async setSiteConfig(siteId: string): Promise<void> {
    const site = await this.sites.getSite(siteId);

    if (!site.getStoredConfig() && site.wsAvailable('tool_mobile_get_config')) {
      await this.sites.storeSiteConfig(siteId, await site.getConfig());
    }
  }

  private async logoutLegacySites(): Promise<void> {
    await this.forEachSite(async (siteId) => {
      const site = await this.sites.getSite(siteId);
      if (this.sites.isLegacyTarnelByInfo(site.getInfo())) {
        await this.sites.setSiteLoggedOut(siteId, true);
      }
    });
  }

  private async forEachSite(work: (siteId: string) => Promise<void>): Promise<void> {
    await this.utils.allPromises((await this.sites.getSitesIds()).map(work));
  }
}

function pick(record: LegacyRecord, fields: Set<string>): LegacyRecord {
  return Object.fromEntries(Object.entries(record).filter(([name]) => fields.has(name)));
}

function convertValue(value: any, type?: CoreLegacyFieldRule['type']): unknown {
  switch (type) {
    case 'object':
      return JSON.stringify(value);
    case 'date':
      return value ? new Date(value).getTime() : value;
    case 'boolean':
      return value ? 1 : 0;
    case 'any':
      return value && typeof value === 'object'
        ? JSON.stringify(value)
        : typeof value === 'boolean'
          ? Number(value)
          : value;
    default:
      return value;
  }
}
