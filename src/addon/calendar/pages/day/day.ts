import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFab } from '@ionic/angular/ion-fab';
import { IonFabButton } from '@ionic/angular/ion-fab-button';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import dayjs from 'dayjs';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { type AddonCalendarFilterRecord, newFilter } from '../../classes/events';
import { AddonCalendarEventsPage } from '../../classes/events-page';
import { AddonCalendarEventListComponent } from '../../components/event-list/event-list';
import { AddonCalendarMenuComponent } from '../../components/menu/menu';
import { AddonCalendarPeriodComponent } from '../../components/period/period';
import { AddonCalendarWaitingComponent } from '../../components/waiting/waiting';
import {
  AddonCalendarHelperProvider,
  type AddonCalendarPeriod,
  type AddonCalendarPeriodAnswer,
} from '../../providers/helper';
import type { AddonCalendarSyncSource } from '../../providers/sync';

declare module '@classes/pages' {
  interface CorePageParams {
    /** With the filter of the page that opens it. */
    AddonCalendarDayPage: {
      day: number;
      /** Counts from 1. */
      month: number;
      year: number;
      [filter: string]: string | number | boolean | undefined;
    };
  }
}

/** The events of one day. */
@Component({
  selector: 'page-addon-calendar-day',
  imports: [
    AddonCalendarEventListComponent,
    AddonCalendarMenuComponent,
    AddonCalendarPeriodComponent,
    AddonCalendarWaitingComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonFab,
    IonFabButton,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'day.html',
  styles: `
    .addon-calendar-heading {
      padding-inline: var(--space-4);
    }
  `,
})
export class AddonCalendarDayPage extends AddonCalendarEventsPage {
  private readonly helper = inject(AddonCalendarHelperProvider);
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly params = inject(CoreNavParams<'AddonCalendarDayPage'>).data;

  readonly content = new CoreLoader<AddonCalendarPeriod, unknown, AddonCalendarPeriodAnswer>({
    fetch: ({ siteId, preSets }) => {
      const start = this.moment.startOf('day');

      return this.helper.readPeriod(start.unix(), start.add(1, 'day').startOf('day').unix(), siteId, preSets);
    },
    addOwnWork: (answer, work) => this.helper.addOwnEvents(answer, work),
    invalidate: (siteId) => this.calendar.invalidateEvents(siteId),
    errorMessage: 'addon.calendar.errorloadevents',
  });

  /** The shown day. */
  moment = dayjs(new Date(this.params.year, this.params.month - 1, this.params.day));

  constructor() {
    super();
    const { day: _day, month: _month, year: _year, ...filter } = this.params;
    this.filter = { ...newFilter(), ...filter } as AddonCalendarFilterRecord;
  }

  override get hasOffline(): boolean {
    return !!this.content.value?.hasOffline;
  }

  get isCurrentDay(): boolean {
    return this.moment.isSame(this.time.now(), 'day');
  }

  protected get source(): AddonCalendarSyncSource {
    const { moment } = this;

    return { source: 'day', day: moment.date(), month: moment.month() + 1, year: moment.year() };
  }

  override ngOnInit(): void {
    void this.content.load();
    super.ngOnInit();
  }

  loadPrevious(): void {
    this.showDay(this.moment.subtract(1, 'day'));
  }

  loadNext(): void {
    this.showDay(this.moment.add(1, 'day'));
  }

  goToCurrentDay(): void {
    this.showDay(dayjs(this.time.now()));
  }

  async openEdit(eventId?: number): Promise<void> {
    const now = new Date(this.time.now());
    const start = this.moment.hour(now.getHours()).minute(now.getMinutes()).second(now.getSeconds());
    await this.nav.push('AddonCalendarEditEventPage', {
      ...this.describeEvent(eventId),
      ...(!eventId && { timestamp: start.unix() * 1000 }),
    });
  }

  protected refreshEvents(): Promise<void> {
    return this.content.refresh();
  }

  private showDay(day: dayjs.Dayjs): void {
    this.moment = day;
    void this.content.restart();
  }
}
