import { Injectable, NgZone, inject } from '@angular/core';
import type { ILocalNotification } from '@awesome-cordova-plugins/local-notifications/ngx';
import { Platform } from '@ionic/angular/platform';

import type { CoreDbTableSchema } from '@classes/sqlitedb';
import { CoreConstants } from '@core/constants';
import { LocalNotifications } from '@platform/plugins';
import { intoZone } from '@platform/zone';

import { CoreAppProvider } from './app';
import { CoreConfigProvider } from './config';
import { type CoreEventObserver, CoreEventsProvider } from './events';
import { CoreLoggerProvider } from './logger';
import { CoreSitesProvider } from './sites';
import { CoreTranslateProvider } from './translate';
import { CoreTextUtilsProvider } from './utils/text';

/** A notification that the device shows by itself at a given time. */
export interface CoreLocalNotificationRecord {
  /** Unique within its component and site. */
  id: number;
  title: string;
  text: string;
  /** In milliseconds. */
  at: number;
  /** Given to whoever follows the taps. */
  data?: Record<string, any>;
}

/** What a tap on a notification gives to its component. */
export interface CoreLocalNotificationTap {
  id: number;
  siteId: string;
  data: Record<string, any>;
}

/** What the device keeps with a notification, besides the feature's own data. */
interface StoredData {
  id: number;
  siteId: string;
  data: Record<string, any>;
}

const codeTable = (name: string): CoreDbTableSchema => ({
  name,
  columns: [
    { name: 'id', type: 'TEXT', primaryKey: true },
    { name: 'code', type: 'INTEGER', notNull: true },
  ],
});
/** Components and sites have a short number each, from which the device's ids are made. */
const COMPONENTS_TABLE = codeTable('notification_components');
const SITES_TABLE = codeTable('notification_sites');
const TRIGGERED_TABLE: CoreDbTableSchema = {
  name: 'notifications_triggered',
  columns: [
    { name: 'id', type: 'INTEGER', primaryKey: true },
    { name: 'at', type: 'INTEGER' },
  ],
};

/** The device's ids have 31 bits: room for 214 sites with 10 components each, and a million ids in each of them. */
const MAX_SITES = 214;
const MAX_COMPONENTS = 10;
const MAX_IDS = 1_000_000;

/** Shows notifications at a given time, without the server. */
@Injectable({ providedIn: 'root' })
export class CoreLocalNotificationsProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly config = inject(CoreConfigProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreLocalNotificationsProvider');
  private readonly plugin = inject(LocalNotifications);
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly db = this.app.getDB();
  private readonly ready = this.db.createTablesFromSchema([COMPONENTS_TABLE, SITES_TABLE, TRIGGERED_TABLE]);

  private readonly observers = new Map<string, Set<(tap: CoreLocalNotificationTap) => void>>();
  /** Taps for components that haven't registered yet, because the tap may have started the application. */
  private readonly waitingTaps = new Map<string, CoreLocalNotificationTap>();

  constructor() {
    this.ready.catch(() => undefined);
    inject(CoreEventsProvider).on(CoreEventsProvider.SITE_DELETED, ({ siteId }) =>
      this.cancelSiteNotifications(siteId),
    );

    const zone = inject(NgZone);
    // A device has its plugins some time after the application.
    void inject(Platform)
      .ready()
      .then(() => this.listenToPlugin(zone));
  }

  /** Whether notifications can be scheduled here. */
  isAvailable(): boolean {
    return this.app.isMobile() ? !!(window as any).cordova?.plugins?.notification?.local : 'Notification' in globalThis;
  }

  /** Whether the user has allowed notifications. */
  async isAllowed(): Promise<boolean> {
    return this.isAvailable() && !!(await this.plugin.hasPermission());
  }

  /** Whether the application may switch their sound off. Elsewhere the system alone decides. */
  canDisableSound(): boolean {
    return this.isAvailable() && this.app.isMobile();
  }

  /**
   * Schedules a notification; one of the same component, site and id is replaced. What has been shown already, and what
   * should have been shown before now, is not shown again.
   */
  async schedule(
    notification: CoreLocalNotificationRecord,
    component: string,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    if (!this.isAvailable()) {
      return;
    }
    const { id, title, text, at, data = {} } = notification;
    const deviceId = await this.deviceId(id, component, siteId);
    const [shown] = await this.db.getRecords(TRIGGERED_TABLE.name, { id: deviceId, at });

    if (shown || at <= Date.now()) {
      await this.plugin.cancel(deviceId);

      return;
    }
    if (!(await this.plugin.hasPermission())) {
      await this.plugin.requestPermission();
    }
    const stored: StoredData = { id, siteId, data };
    await this.db.deleteRecords(TRIGGERED_TABLE.name, { id: deviceId });
    this.plugin.schedule({
      id: deviceId,
      title,
      text,
      trigger: { at: new Date(at) },
      data: stored,
      ...(await this.getDelivery()),
    });
  }

  async cancel(id: number, component: string, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    if (this.isAvailable()) {
      await this.plugin.cancel(await this.deviceId(id, component, siteId));
    }
  }

  async cancelSiteNotifications(siteId: string): Promise<void> {
    if (!this.isAvailable()) {
      return;
    }
    const ids = (await this.plugin.getAll())
      .filter((notification) => this.dataOf(notification).siteId === siteId)
      .map((notification) => notification.id!);

    if (ids.length) {
      await this.plugin.cancel(ids);
    }
  }

  /** Whether the notification waits for its time. */
  async isScheduled(id: number, component: string, siteId = this.sites.getCurrentSiteId()): Promise<boolean> {
    return this.isAvailable() && this.plugin.isScheduled(await this.deviceId(id, component, siteId));
  }

  /** Calls back when the user taps a notification of the component, also the one that started the application. */
  registerTap(component: string, callback: (tap: CoreLocalNotificationTap) => void): CoreEventObserver {
    const callbacks = this.observers.get(component) ?? new Set();
    this.observers.set(component, callbacks.add(callback));

    const waiting = this.waitingTaps.get(component);
    if (waiting) {
      this.waitingTaps.delete(component);
      callback(waiting);
    }

    return { off: () => callbacks.delete(callback) };
  }

  /** Schedules again what is pending, so that it follows the current settings. */
  async rescheduleAll(): Promise<void> {
    if (!this.isAvailable()) {
      return;
    }
    const delivery = await this.getDelivery();
    const pending = (await this.plugin.getAll()).filter(
      ({ trigger }) => trigger?.at && new Date(trigger.at).getTime() > Date.now(),
    );

    pending.forEach(({ id, title, text, trigger, data }) =>
      this.plugin.schedule({
        id,
        title,
        text,
        trigger: { at: new Date(trigger!.at!) },
        data: this.textUtils.parseJSON(data, data),
        ...delivery,
      }),
    );
  }

  /** Moves scheduled notifications to the new name of their component. */
  async updateComponentName(oldName: string, newName: string): Promise<void> {
    await this.ready;
    await this.db.execute(`UPDATE OR REPLACE ${COMPONENTS_TABLE.name} SET id = ? WHERE id = ?`, [newName, oldName]);
  }

  private listenToPlugin(zone: NgZone): void {
    if (!this.isAvailable()) {
      return;
    }
    this.plugin
      .on('trigger')
      .pipe(intoZone(zone))
      .subscribe((notification) => void this.remember(notification));
    this.plugin
      .on('click')
      .pipe(intoZone(zone))
      .subscribe((notification) => void this.handleTap(notification));
    if (this.app.isMobile()) {
      void this.plugin.fireQueuedEvents();
    }
  }

  /**
   * Gives the settings for the sound. Android fixes the sound of a channel when the channel is made, so there are two
   * channels.
   */
  private async getDelivery(): Promise<ILocalNotification> {
    if (!this.canDisableSound()) {
      return {};
    }
    const hasSound = await this.config.get(CoreConstants.SETTINGS_NOTIFICATION_SOUND, true);

    return {
      ...(!hasSound && { sound: '' }),
      androidChannelId: hasSound ? 'reminders' : 'silent-reminders',
      androidChannelName: this.translate.instant(hasSound ? 'core.reminders' : 'core.silentreminders'),
      androidChannelEnableVibration: hasSound,
      // Otherwise a phone that isn't in use would show the notification hours later.
      androidAllowWhileIdle: true,
    } as ILocalNotification;
  }

  private async deviceId(id: number, component: string, siteId: string): Promise<number> {
    const site = await this.codeOf(SITES_TABLE.name, siteId);
    const group =
      (site % MAX_SITES) * MAX_COMPONENTS + ((await this.codeOf(COMPONENTS_TABLE.name, component)) % MAX_COMPONENTS);

    return group * MAX_IDS + (Math.abs(id) % MAX_IDS);
  }

  private async codeOf(table: string, id: string): Promise<number> {
    await this.ready;
    await this.db.execute(
      `INSERT OR IGNORE INTO ${table} (id, code) SELECT ?, COALESCE(MAX(code), 0) + 1 FROM ${table}`,
      [id],
    );

    return (await this.db.getRecord<{ code: number }>(table, { id })).code;
  }

  private async remember({ id, trigger }: any): Promise<void> {
    const at = trigger?.at ? new Date(trigger.at).getTime() : Date.now();
    await this.db
      .insertRecord(TRIGGERED_TABLE.name, { id, at })
      .catch((error) => this.logger.warn('It could not be noted that a notification was shown', error));
  }

  private async handleTap(notification: any): Promise<void> {
    const code = Math.floor(notification.id / MAX_IDS) % MAX_COMPONENTS;
    const components = await this.db.getAllRecords<{ id: string; code: number }>(COMPONENTS_TABLE.name);
    const component = components.find((candidate) => candidate.code % MAX_COMPONENTS === code)?.id;
    const tap: CoreLocalNotificationTap = this.dataOf(notification);

    if (!component || !tap.siteId) {
      return;
    }
    const callbacks = this.observers.get(component);
    if (callbacks?.size) {
      callbacks.forEach((callback) => callback(tap));
    } else {
      this.waitingTaps.set(component, tap);
    }
  }

  /** Devices give the data back as a text. */
  private dataOf({ data }: { data?: any }): StoredData {
    return (typeof data === 'string' ? this.textUtils.parseJSON(data, undefined) : data) ?? {};
  }
}
