import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreEventsProvider } from '@providers/events';
import { CoreLocalNotificationsProvider } from '@providers/local-notifications';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import type { AddonCalendarEventRecord } from '../../classes/events';
import { AddonCalendarProvider } from '../../providers/calendar';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonCalendarEventPage: { id: number };
  }
}

interface ShownReminder {
  id: number;
  /** In seconds. */
  at: number;
  isDefault: boolean;
  isPast: boolean;
}

/** One event: when and where it is, and what it is about. */
@Component({
  selector: 'page-addon-calendar-event',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'event.html',
})
export class AddonCalendarEventPage implements OnInit {
  private readonly calendar = inject(AddonCalendarProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly nav = inject(CoreNavController);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly eventId: number = inject(CoreNavParams<'AddonCalendarEventPage'>).get('id');

  readonly notificationsEnabled = inject(CoreLocalNotificationsProvider).isAvailable();
  readonly canEdit = this.calendar.canEditEventsInSite();
  readonly canDelete = this.calendar.canDeleteEventsInSite();

  readonly event = new CoreLoader<AddonCalendarEventRecord>({
    fetch: ({ siteId, preSets }) => this.calendar.getEvent(this.eventId, siteId, preSets),
    invalidate: (siteId) => this.calendar.invalidateEvent(this.eventId, siteId),
    show: () => void this.loadReminders(),
    reloadOn: [CoreOfflineQueue.CHANGED],
    errorMessage: 'addon.calendar.errorloadevent',
  });

  reminders: ShownReminder[] = [];

  get typeName(): string {
    return `addon.calendar.type${this.event.value?.formattedType}`;
  }

  ngOnInit(): void {
    void this.event.load();
  }

  openEdit(): void {
    void this.nav.push('AddonCalendarEditEventPage', { eventId: this.eventId });
  }

  async deleteEvent(): Promise<void> {
    const { siteId, value } = this.event;
    try {
      const all = await this.askWhatToDelete(value!);
      const sent = await this.calendar.deleteEvent(this.eventId, all, siteId);
      this.events.trigger(AddonCalendarProvider.DELETE_EVENT_EVENT, { eventId: this.eventId, sent }, siteId);
      if (sent) {
        this.domUtils.showToast('addon.calendar.eventcalendareventdeleted', true, 3000, undefined, false);
        // Another page may lie above this one.
        await this.nav.remove(this);
      }
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }

  async restoreEvent(): Promise<void> {
    const { siteId } = this.event;
    try {
      if (await this.calendar.undeleteEvent(this.eventId, siteId)) {
        this.events.trigger(AddonCalendarProvider.UNDELETE_EVENT_EVENT, { eventId: this.eventId }, siteId);
      }
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }

  async cancelNotification(id: number): Promise<void> {
    try {
      await this.calendar.deleteEventReminder(id, this.event.siteId);
      await this.loadReminders();
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }

  /** @returns Whether the whole series is meant. */
  private async askWhatToDelete({ repeatid, eventcount = 1 }: AddonCalendarEventRecord): Promise<boolean> {
    if (repeatid && eventcount > 1) {
      return this.domUtils.showChoice(this.translate.instant('addon.calendar.deleteseries'), [
        { text: this.translate.instant('addon.calendar.onlythisevent'), value: false },
        { text: this.translate.instant('addon.calendar.allevents', { $a: eventcount }), value: true },
      ]);
    }
    await this.domUtils.showConfirm(this.translate.instant('core.areyousure'));

    return false;
  }

  private async loadReminders(): Promise<void> {
    if (!this.notificationsEnabled) {
      return;
    }
    const { siteId, value } = this.event;
    const [reminders, minutes] = await Promise.all([
      this.calendar.getEventReminders(this.eventId, siteId),
      this.calendar.getDefaultNotificationTime(siteId),
    ]);
    this.reminders = reminders
      .filter(({ time }) => time > 0 || minutes > 0)
      .map(({ id, time }) => {
        const at = time > 0 ? time : value!.timestart - minutes * 60;

        return { id, at, isDefault: time <= 0, isPast: at <= this.timeUtils.timestamp() };
      });
  }
}
