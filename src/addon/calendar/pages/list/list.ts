import { Component, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFab } from '@ionic/angular/ion-fab';
import { IonFabButton } from '@ionic/angular/ion-fab-button';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import dayjs from 'dayjs';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { newFilter } from '../../classes/events';
import { AddonCalendarEventsPage } from '../../classes/events-page';
import { AddonCalendarEventListComponent } from '../../components/event-list/event-list';
import { AddonCalendarMenuComponent } from '../../components/menu/menu';
import { AddonCalendarWaitingComponent } from '../../components/waiting/waiting';
import { AddonCalendarProvider } from '../../providers/calendar';
import {
  AddonCalendarHelperProvider,
  type AddonCalendarPeriod,
  type AddonCalendarPeriodAnswer,
} from '../../providers/helper';

declare module '@classes/pages' {
  interface CorePageParams {
    /** Shows the events of this course only, until the user wants to see others. */
    AddonCalendarListPage: { courseId?: number };
  }
}

/** The list grows to this many days. */
const MAX_DAYS = 365;

/** All coming events, one below the other, with the opened one beside them where there is room. */
@Component({
  selector: 'page-addon-calendar-list',
  imports: [
    AddonCalendarEventListComponent,
    AddonCalendarMenuComponent,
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
  templateUrl: 'list.html',
})
export class AddonCalendarListPage extends AddonCalendarEventsPage {
  @ViewChild(CoreSplitViewComponent) private splitView!: CoreSplitViewComponent;

  private readonly helper = inject(AddonCalendarHelperProvider);
  private readonly time = inject(CoreTimeUtilsProvider);
  protected readonly source = { source: 'list' } as const;

  readonly content = new CoreLoader<AddonCalendarPeriod, unknown, AddonCalendarPeriodAnswer>({
    fetch: ({ siteId, preSets }) =>
      this.helper.readPeriod(this.timeOfDay(0), this.timeOfDay(this.daysLoaded), siteId, preSets),
    addOwnWork: (answer, work) => this.helper.addOwnEvents(answer, work, true),
    invalidate: (siteId) => this.calendar.invalidateEvents(siteId),
    errorMessage: 'addon.calendar.errorloadevents',
  });

  /** The event that was opened last. */
  eventId?: number;
  daysLoaded = AddonCalendarProvider.DAYS_INTERVAL;
  loadMoreError = false;

  constructor() {
    super();
    const courseId = inject(CoreNavParams<'AddonCalendarListPage'>).get('courseId');
    this.filter = { ...newFilter(), ...(courseId && { courseId: String(courseId), filtered: true }) };
  }

  get canLoadMore(): boolean {
    return this.content.loaded && !this.content.error && this.daysLoaded < MAX_DAYS;
  }

  override ngOnInit(): void {
    void this.content.load();
    super.ngOnInit();
  }

  protected refreshEvents(): Promise<void> {
    this.daysLoaded = AddonCalendarProvider.DAYS_INTERVAL;

    return this.content.refresh();
  }

  /** @param infiniteComplete Of the control at the end of the list. */
  async loadMoreEvents(infiniteComplete?: () => void): Promise<void> {
    const wanted = this.daysLoaded + AddonCalendarProvider.DAYS_INTERVAL;
    this.loadMoreError = false;
    try {
      // The months are stored then, and the list is made from them.
      const { isPartial } = await this.calendar.getEvents(
        this.timeOfDay(this.daysLoaded),
        this.timeOfDay(wanted),
        this.content.siteId,
      );
      this.loadMoreError = isPartial;
      if (!isPartial) {
        this.daysLoaded = wanted;
        await this.content.reload();
      }
    } catch {
      this.loadMoreError = true;
    } finally {
      infiniteComplete?.();
    }
  }

  override async gotoEvent(eventId: number): Promise<void> {
    if (eventId < 0) {
      await this.openEdit(eventId);
      // The user may stay with what is being written in another event.
    } else if (await this.splitView.push('AddonCalendarEventPage', { id: eventId })) {
      this.eventId = eventId;
    }
  }

  async openEdit(eventId?: number): Promise<void> {
    if (await this.splitView.push('AddonCalendarEditEventPage', this.describeEvent(eventId))) {
      this.eventId = undefined;
    }
  }

  /** In seconds. Days differ in length where the clocks change. */
  private timeOfDay(days: number): number {
    return dayjs(this.time.now()).startOf('day').add(days, 'day').unix();
  }
}
