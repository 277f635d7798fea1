import { Injectable } from '@angular/core';

/** Holds the device's registration for pushed notifications. */
@Injectable({ providedIn: 'root' })
export class CorePushNotificationsProvider {
  private pushId?: string;

  /** Nothing while the device has no registration. */
  getPushId(): string | undefined {
    return this.pushId;
  }

  /** Switches the collection of usage statistics on or off. */
  async enableAnalytics(_enable: boolean): Promise<void> {
    // The build collects none.
  }
}
