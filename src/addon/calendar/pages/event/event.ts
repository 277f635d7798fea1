import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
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
import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreAppProvider } from '@providers/app';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { CoreLocalNotificationsProvider } from '@providers/local-notifications';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { toPlainText } from '@providers/utils/html';
import { CoreTextUtilsProvider } from '@providers/utils/text';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import type { AddonCalendarEventRecord } from '../../classes/events';
import { AddonCalendarEventIconComponent } from '../../components/event-icon/event-icon';
import { AddonCalendarWaitingComponent } from '../../components/waiting/waiting';
import { AddonCalendarProvider } from '../../providers/calendar';
import { AddonCalendarOfflineProvider } from '../../providers/offline';
import { AddonCalendarSyncProvider } from '../../providers/sync';
import { AddonCalendarTimes } from '../../providers/times';
import type { AddonCalendarServerEvent } from '../../server';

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
}

interface Surroundings {
  timeFormat: string;
  /** The event's category, below those that it stands in. */
  categoryPath?: string;
}

interface Answer extends Surroundings {
  event: AddonCalendarServerEvent;
}

type ShownEvent = AddonCalendarEventRecord & Surroundings;

/** One event: when and where it is, and what it is about. */
@Component({
  selector: 'page-addon-calendar-event',
  imports: [
    AddonCalendarEventIconComponent,
    AddonCalendarWaitingComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonButton,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'event.html',
  styleUrl: 'event.scss',
})
export class AddonCalendarEventPage implements OnDestroy, OnInit {
  private readonly app = inject(CoreAppProvider);
  private readonly calendar = inject(AddonCalendarProvider);
  private readonly courses = inject(CoreCoursesProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly nav = inject(CoreNavController);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly notifications = inject(CoreLocalNotificationsProvider);
  private readonly offline = inject(AddonCalendarOfflineProvider);
  private readonly splitView = inject(CoreSplitViewComponent, { optional: true });
  private readonly sync = inject(AddonCalendarSyncProvider);
  protected readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly times = inject(AddonCalendarTimes);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  readonly eventId: number = Number(inject(CoreNavParams<'AddonCalendarEventPage'>).get('id'));
  readonly isSplitViewOn = !!this.splitView?.isOn();
  readonly notificationsEnabled = this.notifications.isAvailable();
  readonly canEdit = this.calendar.canEditEventsInSite();
  readonly canDelete = this.calendar.canDeleteEventsInSite();

  readonly event = new CoreLoader<ShownEvent, unknown, Answer>({
    fetch: async ({ siteId, preSets }) => {
      const [event, timeFormat] = await Promise.all([
        this.calendar.readEvent(this.eventId, siteId, preSets),
        this.calendar.getTimeFormat(siteId, preSets),
      ]);

      return { event, timeFormat, categoryPath: await this.getCategoryPath(event.categoryid, siteId, preSets) };
    },
    addOwnWork: async ({ event, ...more }, { siteId, getItems }) => ({
      ...(await this.calendar.joinEvent(event, await getItems(this.offline), siteId)),
      ...more,
    }),
    invalidate: (siteId) => this.calendar.invalidateEvent(this.eventId, siteId),
    onShown: () => void this.loadReminders(),
    errorMessage: 'addon.calendar.errorloadevent',
  });

  reminders: ShownReminder[] = [];
  /** The browser or the system would show them. */
  areRemindersAllowed = true;
  syncIcon = 'sync';

  /** A slow site may say so after the user has stopped waiting for it. */
  private readonly sent = this.events.on(
    CoreOfflineQueue.SETTLED,
    ({ component, syncId }) =>
      component === this.offline.component &&
      this.sync.isDeletedWith(this.eventId, syncId, this.event.siteId) &&
      this.close(),
    this.event.siteId,
  );
  private isClosed = false;

  get hasOffline(): boolean {
    return !!this.event.value?.offline || !!this.event.value?.deleted;
  }

  get isOnline(): boolean {
    return this.app.isOnline();
  }

  get typeName(): string {
    return this.translate.instant(`addon.calendar.type${this.event.value!.formattedType}`);
  }

  get when(): string {
    return this.times.describe(this.event.value!, this.event.value!.timeFormat);
  }

  ngOnInit(): void {
    void this.event.load();
  }

  ngOnDestroy(): void {
    this.sent.off();
  }

  openEdit(): void {
    const nav = this.splitView?.getMasterNav() ?? this.nav;
    void nav.push('AddonCalendarEditEventPage', { eventId: this.eventId });
  }

  async refresh(refresher: { complete(): unknown }): Promise<void> {
    await Promise.all([this.sync.syncFrom({ source: 'event' }, false, this.event.siteId), this.event.refresh()]);
    refresher.complete();
  }

  /** @param done Closes the menu, which shows until then that something is at work. */
  async synchronize(done: () => void): Promise<void> {
    this.syncIcon = 'spinner';
    await this.sync.syncFrom({ source: 'event' }, true, this.event.siteId);
    this.syncIcon = 'sync';
    done();
  }

  async deleteEvent(): Promise<void> {
    const { siteId, value } = this.event;
    try {
      const all = await this.askWhatToDelete(value!);
      const sent = await this.calendar.deleteEvent(this.eventId, all, siteId);
      this.events.trigger(AddonCalendarProvider.DELETE_EVENT_EVENT, { eventId: this.eventId, sent }, siteId);
      if (sent) {
        this.close();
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

  async addNotificationTime(click: Event): Promise<void> {
    const { timestart, timeduration } = this.event.value!;
    const { data: time } = await this.navigator.openPopover(
      'AddonCalendarReminderPopoverComponent',
      { min: this.timeUtils.timestamp() + 60, max: timestart + timeduration },
      click,
    );
    if (time) {
      await this.changeReminders((siteId) => this.calendar.addEventReminder(this.event.value!, time, siteId));
    }
  }

  async cancelNotification(id: number): Promise<void> {
    await this.changeReminders((siteId) => this.calendar.deleteEventReminder(id, siteId));
  }

  protected describeMoment(time: number): string {
    return this.times.describeMoment(time, this.event.value!.timeFormat);
  }

  protected isPast({ at }: ShownReminder): boolean {
    return at <= this.timeUtils.timestamp();
  }

  /** The event is gone. */
  private close(): void {
    if (this.isClosed) {
      return;
    }
    this.isClosed = true;
    this.domUtils.showToast('addon.calendar.eventcalendareventdeleted', true, 3000, undefined, false);
    void this.nav.remove(this);
  }

  private async changeReminders(change: (siteId: string) => Promise<void>): Promise<void> {
    try {
      await change(this.event.siteId);
      await this.loadReminders();
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }

  /** Where people meet online, the place is an address itself. */
  protected getLinkTo(location: string): string {
    const place = toPlainText(location).trim();

    return /^https?:\/\/\S+$/i.test(place) ? place : this.textUtils.buildAddressURL(place);
  }

  /** @returns Whether the whole series is meant. */
  private async askWhatToDelete({ eventcount }: AddonCalendarEventRecord): Promise<boolean> {
    if (eventcount > 1) {
      return this.domUtils.showChoice(this.translate.instant('addon.calendar.deleteseries'), [
        { text: this.translate.instant('addon.calendar.onlythisevent'), value: false },
        { text: this.translate.instant('addon.calendar.allevents', { $a: eventcount }), value: true },
      ]);
    }
    await this.domUtils.showConfirm(
      this.translate.instant('addon.calendar.confirmeventdelete'),
      undefined,
      this.translate.instant('core.delete'),
    );

    return false;
  }

  private async getCategoryPath(categoryId = 0, siteId: string, preSets: CoreSiteWSPreSets): Promise<string> {
    const categories = categoryId ? await this.courses.getCategories(0, true, siteId, preSets).catch(() => []) : [];
    const names: string[] = [];
    for (let id = categoryId; id && names.length < categories.length;) {
      const category = categories.find((candidate) => candidate.id === id);
      names.unshift(category?.name ?? '');
      id = category?.parent ?? 0;
    }

    return names.filter(Boolean).join(' / ');
  }

  private async loadReminders(): Promise<void> {
    if (!this.notificationsEnabled) {
      return;
    }
    const { siteId, value } = this.event;
    const [reminders, minutes, isAllowed] = await Promise.all([
      this.calendar.getEventReminders(this.eventId, siteId),
      this.calendar.getDefaultNotificationTime(siteId),
      this.notifications.isAllowed(),
    ]);
    this.areRemindersAllowed = isAllowed;
    this.reminders = reminders
      .filter(({ time }) => time > 0 || minutes > 0)
      .map(({ id, time }) => ({
        id,
        at: time > 0 ? time : value!.timestart - minutes * 60,
        isDefault: time <= 0,
      }));
  }
}
