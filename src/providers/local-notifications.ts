import { Injectable, inject } from '@angular/core';

import { CoreAppProvider } from './app';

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

/** Shows notifications at a given time, without the server. */
@Injectable({ providedIn: 'root' })
export class CoreLocalNotificationsProvider {
  private readonly app = inject(CoreAppProvider);

  /** Whether notifications can be scheduled here. */
  isAvailable(): boolean {
    return false;
  }

  /** Whether the application may switch their sound off. */
  canDisableSound(): boolean {
    return this.isAvailable() && this.app.isAndroid();
  }

  /** Schedules a notification; one of the same component, site and id is replaced. */
  async schedule(_notification: CoreLocalNotificationRecord, _component: string, _siteId?: string): Promise<void> {
    // Nothing can be scheduled yet.
  }

  async cancel(_id: number, _component: string, _siteId?: string): Promise<void> {
    // Nothing is scheduled yet.
  }

  async cancelSiteNotifications(_siteId: string): Promise<void> {
    // Nothing is scheduled yet.
  }

  /** Whether the notification waits for its time. */
  async isScheduled(_id: number, _component: string, _siteId?: string): Promise<boolean> {
    return false;
  }

  /** Calls back when the user taps a notification of the component, also the one that started the application. */
  registerTap(_component: string, _callback: (tap: CoreLocalNotificationTap) => void): { off(): void } {
    return { off: () => undefined };
  }

  /** Schedules again what is pending, so that it follows the current settings. */
  async rescheduleAll(): Promise<void> {
    // Nothing is pending yet.
  }

  async updateComponentName(_oldName: string, _newName: string): Promise<void> {
    // No component has notifications yet.
  }
}
