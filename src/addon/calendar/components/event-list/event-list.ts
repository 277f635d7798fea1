import { Component, type DoCheck, EventEmitter, Input, Output, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import dayjs from 'dayjs';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreTextUtilsProvider } from '@providers/utils/text';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import type { AddonCalendarEventRecord, AddonCalendarFilterRecord } from '../../classes/events';
import { AddonCalendarHelperProvider, type AddonCalendarPeriod } from '../../providers/helper';
import { AddonCalendarTimes } from '../../providers/times';
import { AddonCalendarEventIconComponent } from '../event-icon/event-icon';
import { AddonCalendarWaitingComponent } from '../waiting/waiting';

/** An event, or the day above the events that begin then. */
interface Row {
  event?: AddonCalendarEventRecord;
  /** In seconds. */
  day: number;
}

/** The events of a period that pass a filter, one below the other. */
@Component({
  selector: 'addon-calendar-event-list',
  imports: [
    AddonCalendarEventIconComponent,
    AddonCalendarWaitingComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonItem,
    IonLabel,
    IonList,
  ],
  templateUrl: 'event-list.html',
  styleUrl: 'event-list.scss',
})
export class AddonCalendarEventListComponent implements DoCheck {
  /** Nothing until it is loaded. */
  @Input({ required: true }) period?: AddonCalendarPeriod;
  /** The host changes it in place. */
  @Input({ required: true }) filter!: AddonCalendarFilterRecord;
  /** The day that all of them are shown for. */
  @Input() day?: dayjs.Dayjs;
  /** A heading stands above the events of each day. */
  @Input() withDates = false;
  @Input() dimsPast = false;
  /** The event that is open beside the list. */
  @Input() eventId?: number;
  /** Ready text. */
  @Input() emptyMessage?: string;

  @Output() readonly onEventClicked = new EventEmitter<number>();

  protected rows: Row[] = [];

  protected readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly helper = inject(AddonCalendarHelperProvider);
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly times = inject(AddonCalendarTimes);
  private seen = '';
  private seenPeriod?: AddonCalendarPeriod;

  ngDoCheck(): void {
    // "Tomorrow" becomes "Today" while the page is open.
    const seen = JSON.stringify([this.filter, !!this.period?.categories, new Date(this.time.now()).toDateString()]);
    if (seen !== this.seen || this.period !== this.seenPeriod) {
      this.seen = seen;
      this.seenPeriod = this.period;
      this.filterEvents();
    }
  }

  protected readonly idOf = ({ event, day }: Row): number | string => event?.id ?? `day ${day}`;

  private filterEvents(): void {
    const { events = [], categories, timeFormat } = this.period ?? {};
    let previous = 0;

    this.rows = this.helper.getFilteredEvents(events, this.filter, categories).flatMap((event) => {
      const start = dayjs.unix(event.timestart);
      const day = start.startOf('day').unix();
      const isNewDay = this.withDates && day !== previous;
      previous = day;
      event.formattedtime = this.times.describe(event, timeFormat, this.withDates ? start : this.day);

      return [...(isNewDay ? [{ day }] : []), { event, day }];
    });
  }
}
