/*
 * Reads, invalidates and changes the user's devices on the site with the given id, which each
 * method waits for before it asks anything. Changing a device leaves invalidation to the caller:
 * enableDevice only sends the call, and invalidateUserDevices is a step of its own.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonMessageOutputAirnotifierDeviceRecord } from '../server';

/** Gives the devices to which a site pushes notifications. */
@Injectable({ providedIn: 'root' })
export class AddonMessageOutputAirnotifierProvider {
  private readonly sites = inject(CoreSitesProvider);

  async getUserDevices(
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonMessageOutputAirnotifierDeviceRecord[]> {
    // The answer wraps the list in an object, of which only the list is passed on.
    return (await (await this.sites.getSite(siteId)).read('core_user_get_devices', {}, preSets)).devices;
  }

  async invalidateUserDevices(siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_user_get_devices');
  }

  async enableDevice(deviceId: number, enable: boolean, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).call('core_user_enable_device', { deviceid: deviceId, enable });
  }
}
