import { Injectable, NgZone, inject } from '@angular/core';
import type { NotificationEventResponse, PushObject } from '@awesome-cordova-plugins/push/ngx';

import { CoreConfigConstants } from '@configconstants';
import { CoreLoginHelperProvider } from '@core/login/providers/helper';
import { Device, Push } from '@platform/plugins';
import { intoZone } from '@platform/zone';
import { CoreAppProvider } from '@providers/app';
import { CoreCustomURLSchemesProvider } from '@providers/custom-url-schemes';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreSitesProvider } from '@providers/sites';
import { CoreUnreadCounters } from '@providers/unread-counters';

import { type CorePushNotification, CorePushNotificationsDelegate } from './delegate';

/** Holds the device's registration for pushed notifications, and how much of each account is unread. */
@Injectable({ providedIn: 'root' })
export class CorePushNotificationsProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly counters = inject(CoreUnreadCounters);
  private readonly delegate = inject(CorePushNotificationsDelegate);
  private readonly device = inject(Device);
  private readonly events = inject(CoreEventsProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CorePushNotificationsProvider');
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  private readonly push = inject(Push);
  private readonly sites = inject(CoreSitesProvider);
  private readonly urlSchemes = inject(CoreCustomURLSchemesProvider);
  private readonly zone = inject(NgZone);

  private pushObject?: PushObject;
  private pushId?: string;

  /** Nothing while the device has no registration. */
  getPushId(): string | undefined {
    return this.pushId;
  }

  /** Switches the collection of usage statistics on or off. Nothing collects any, so there is nothing that could fail. */
  async enableAnalytics(_enable: boolean): Promise<void> {
    this.logger.debug('This build collects no statistics');
  }

  /** The device asks its user for permission, which makes sense once there is an account. */
  watch(): void {
    this.events.on(CoreEventsProvider.LOGIN, ({ siteId }) => {
      this.start();
      void this.register(siteId);
    });
    // The site drops the device with the login that had listed it.
    this.events.on(CoreEventsProvider.SESSION_RENEWED, ({ siteId }) => void this.register(siteId));
    this.events.on(CoreEventsProvider.SITE_DELETED, ({ siteId }) => void this.forget(siteId));
    void this.startForStoredAccounts();
  }

  /** Features tell how many things of theirs the user of an account has not seen. */
  async updateCounter(feature: string, number: number, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    await this.counters.set(siteId, feature, number);
    await this.showTotal();
  }

  getSiteCounter(siteId: string): Promise<number> {
    return this.counters.getTotal(siteId);
  }

  /** A notification may have started the application without a session being open. */
  private async startForStoredAccounts(): Promise<void> {
    await this.urlSchemes.applicationIsOpen();
    if ((await this.sites.getSitesIds()).length) {
      this.start();
    }
  }

  private start(): void {
    // Nothing is pushed to a desktop, but the icon there has a number, too.
    if (this.pushObject || !(this.app.isMobile() || this.app.isDesktop())) {
      return;
    }
    this.pushObject = this.push.init({
      android: { clearBadge: false },
      ios: { alert: true, badge: true, sound: true },
    });
    this.pushObject
      .on('registration')
      .pipe(intoZone(this.zone))
      .subscribe(({ registrationId }) => {
        this.pushId = registrationId;
        void this.registerAll();
      });
    this.pushObject
      .on('notification')
      .pipe(intoZone(this.zone))
      .subscribe((event) => void this.received(event));
    this.pushObject.on('error').subscribe((error) => this.logger.warn("The device can't be registered", error.message));
    // A desktop forgets the number when the application ends.
    void this.showTotal();
  }

  /** The device may have got another id: the sites of all accounts would go on with the old one. */
  private async registerAll(): Promise<void> {
    // A site that says nothing doesn't keep the others waiting.
    await Promise.all((await this.sites.getSitesIds()).map((siteId) => this.register(siteId)));
  }

  private async register(siteId: string): Promise<void> {
    if (!this.pushId) {
      return;
    }
    try {
      const site = await this.sites.getSite(siteId);
      if (site.wsAvailable('core_user_add_device') && !site.isLoggedOut()) {
        const { platform, model, version } = this.device;
        await site.call('core_user_add_device', {
          appid: CoreConfigConstants.app_id,
          pushid: this.pushId,
          platform,
          model,
          version,
        });
      }
    } catch (error) {
      // It is tried again with the next login.
      this.logger.warn('The site does not know this device yet', error);
    }
  }

  private async forget(siteId: string): Promise<void> {
    await this.counters.forget(siteId);
    await this.showTotal();
  }

  private async received({ title, message, additionalData }: NotificationEventResponse): Promise<void> {
    const { foreground, notId, siteurl, username, ...data } = additionalData;

    try {
      const siteId = await this.sites.createSiteId(siteurl ?? '', username ?? '');
      // Something may still be on its way for an account that is no longer on the device.
      if ((await this.sites.getSitesIds()).includes(siteId)) {
        const notification: CorePushNotification = { ...data, siteId, title, message };
        await (foreground ? this.delegate.notify(notification) : this.open(notification));
      }
    } finally {
      await this.pushObject?.finish(notId).catch(() => undefined);
    }
  }

  /** The user has tapped the notification. */
  private async open(notification: CorePushNotification): Promise<void> {
    await this.urlSchemes.applicationIsOpen();

    const { siteId } = notification;
    if (siteId !== this.sites.getCurrentSiteId() || this.sites.getCurrentSite()?.isLoggedOut()) {
      // The menu of the account opens it once it is there, and after the user has signed in again.
      const url = this.delegate.getAddress(notification);
      const target = this.delegate.getPage(notification);
      await this.loginHelper.redirect(target?.page ?? '', target?.pageParams ?? {}, siteId, url);
      if (url || target) {
        return;
      }
    }
    if (siteId === this.sites.getCurrentSiteId() && !this.sites.getCurrentSite()?.isLoggedOut()) {
      await this.delegate.clicked(notification);
    }
  }

  private async showTotal(): Promise<void> {
    await this.pushObject?.setApplicationIconBadgeNumber(await this.counters.getTotal()).catch(() => undefined);
  }
}
