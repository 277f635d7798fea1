/*
 * Shows the devices that get notifications and lets the user switch each one on or off. The
 * settings loader reads the list and turns it into `ShownDevice` objects, which `enableDevice`
 * then changes in place. Saving goes through the same loader, so it can hold back reading the list
 * again until the user has stopped switching.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToggle } from '@ionic/angular/ion-toggle';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePushNotificationsProvider } from '@core/pushnotifications/providers/pushnotifications';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { AddonMessageOutputSettingsLoader } from '../../classes/settings-loader';
import { AddonMessageOutputAirnotifierProvider } from '../../providers/airnotifier';
import type { AddonMessageOutputAirnotifierDeviceRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonMessageOutputAirnotifierDevicesPage: {};
  }
}

interface ShownDevice extends AddonMessageOutputAirnotifierDeviceRecord {
  enable: boolean;
  /** The application runs on it. */
  current: boolean;
  /**
   * True from the moment of switching until the save has ended, whether it succeeded or not.
   */
  updating?: boolean;
}

/** The devices that get the user's notifications. */
@Component({
  selector: 'page-addon-message-output-airnotifier-devices',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonList,
    IonSpinner,
    IonTitle,
    IonToggle,
    IonToolbar,
  ],
  templateUrl: 'devices.html',
})
export class AddonMessageOutputAirnotifierDevicesPage implements OnInit {
  private readonly provider = inject(AddonMessageOutputAirnotifierProvider);
  private readonly push = inject(CorePushNotificationsProvider);

  readonly devices = new AddonMessageOutputSettingsLoader<ShownDevice[]>({
    fetch: async ({ siteId, preSets }) => {
      const devices = await this.provider.getUserDevices(siteId, preSets);
      // Without a push id no device may count as the current one, so the id is tested before it is
      // compared; otherwise a device lacking one too could match.
      const pushId = this.push.getPushId();

      return devices.map((device) => ({
        ...device,
        enable: !!device.enable,
        current: !!pushId && device.pushid === pushId,
      }));
    },
    isEmpty: (devices) => !devices.length,
    // The loader calls this after each save, so that the next read does not bring back the old
    // switches.
    invalidate: (siteId) => this.provider.invalidateUserDevices(siteId),
    errorMessage: 'addon.messageoutput_airnotifier.errorgetdevices',
  });

  ngOnInit(): void {
    void this.devices.load();
  }

  async enableDevice(device: ShownDevice, enable: boolean): Promise<void> {
    // The switch shows the new state at once, before the site has answered.
    device.enable = enable;
    device.updating = true;
    // A failed change comes back as false, not as a rejection, and the loader has already shown
    // the error. What is left is to put the switch back. The loader's own `siteId` sends the
    // change to the site whose list is shown.
    if (!(await this.devices.save(() => this.provider.enableDevice(device.id, enable, this.devices.siteId)))) {
      device.enable = !enable;
    }
    device.updating = false;
  }
}
