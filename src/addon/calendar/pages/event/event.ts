import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreOfflineQueue } from '@providers/offline/queue';

import type { AddonCalendarEventRecord } from '../../classes/events';
import { AddonCalendarProvider } from '../../providers/calendar';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonCalendarEventPage: { id: number };
  }
}

/** One event: when and where it is, and what it is about. */
@Component({
  selector: 'page-addon-calendar-event',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonContent, IonHeader, IonTitle, IonToolbar],
  templateUrl: 'event.html',
})
export class AddonCalendarEventPage implements OnInit {
  private readonly calendar = inject(AddonCalendarProvider);
  private readonly eventId: number = inject(CoreNavParams<'AddonCalendarEventPage'>).get('id');

  readonly event = new CoreLoader<AddonCalendarEventRecord>({
    fetch: ({ siteId, preSets }) => this.calendar.getEvent(this.eventId, siteId, preSets),
    invalidate: (siteId) => this.calendar.invalidateEvent(this.eventId, siteId),
    reloadOn: [CoreOfflineQueue.CHANGED],
    errorMessage: 'addon.calendar.errorloadevent',
  });

  ngOnInit(): void {
    void this.event.load();
  }
}
