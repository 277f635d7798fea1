import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonSelect } from '@ionic/angular/ion-select';
import { IonSelectOption } from '@ionic/angular/ion-select-option';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonCalendarProvider } from '../../providers/calendar';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonCalendarSettingsPage: {};
  }
}

/** How long before an event the user is reminded of it. */
@Component({
  selector: 'page-addon-calendar-settings',
  imports: [
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonList,
    IonSelect,
    IonSelectOption,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'settings.html',
})
export class AddonCalendarSettingsPage implements OnInit {
  private readonly calendar = inject(AddonCalendarProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();

  /** In minutes. */
  readonly choices = [10, 30, 60, 120, 360, 720, 1440];
  /** 0 for never. */
  defaultTime = 0;

  async ngOnInit(): Promise<void> {
    this.defaultTime = await this.calendar.getDefaultNotificationTime(this.siteId).catch(() => 0);
  }

  updateDefaultTime(time: number): void {
    this.defaultTime = time;
    this.calendar.setDefaultNotificationTime(time, this.siteId).catch((error) => this.domUtils.showErrorModal(error));
    this.events.trigger(AddonCalendarProvider.DEFAULT_NOTIFICATION_TIME_CHANGED, { time }, this.siteId);
  }
}
