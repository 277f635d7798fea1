import { Component, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFab } from '@ionic/angular/ion-fab';
import { IonFabButton } from '@ionic/angular/ion-fab-button';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonCalendarEventsPage } from '../../classes/events-page';
import { AddonCalendarCalendarComponent } from '../../components/calendar/calendar';
import { AddonCalendarMenuComponent } from '../../components/menu/menu';
import { AddonCalendarUpcomingEventsComponent } from '../../components/upcoming-events/upcoming-events';
import { AddonCalendarWaitingComponent } from '../../components/waiting/waiting';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonCalendarIndexPage: {
      /** Opened at once. */
      eventId?: number;
      year?: number;
      /** Counts from 1. */
      month?: number;
    };
  }
}

/** Where the calendar begins: a month of it, or what comes next. */
@Component({
  selector: 'page-addon-calendar-index',
  imports: [
    AddonCalendarCalendarComponent,
    AddonCalendarMenuComponent,
    AddonCalendarUpcomingEventsComponent,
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
  templateUrl: 'index.html',
})
export class AddonCalendarIndexPage extends AddonCalendarEventsPage {
  @ViewChild(AddonCalendarCalendarComponent) calendarComponent!: AddonCalendarCalendarComponent;
  @ViewChild(AddonCalendarUpcomingEventsComponent) upcomingEventsComponent?: AddonCalendarUpcomingEventsComponent;

  private readonly params = inject(CoreNavParams<'AddonCalendarIndexPage'>);
  protected readonly source = { source: 'index' } as const;

  readonly eventId = this.params.get('eventId');
  readonly year = this.params.get('year');
  readonly month = this.params.get('month');
  showCalendar = true;
  /** The list is made when it is first wanted, and stays from then on. */
  loadUpcoming = false;

  override ngOnInit(): void {
    if (this.eventId) {
      void this.gotoEvent(this.eventId);
    }
    super.ngOnInit();
  }

  protected refreshEvents(): Promise<unknown> {
    return Promise.all([this.calendarComponent.refreshData(), this.upcomingEventsComponent?.refreshData()]);
  }

  toggleDisplay(): void {
    this.showCalendar = !this.showCalendar;
    this.loadUpcoming ||= !this.showCalendar;
  }

  async gotoDay({ day, month, year }: { day: number; month: number; year: number }): Promise<void> {
    await this.nav.push('AddonCalendarDayPage', { day, month, year, ...this.filter });
  }

  async openEdit(eventId?: number): Promise<void> {
    await this.nav.push('AddonCalendarEditEventPage', this.describeEvent(eventId));
  }
}
