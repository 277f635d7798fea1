/*
 * Loads the events from now until a fixed number of days ahead and leaves filtering and drawing to
 * the event list. A tap marks the event as open in that list and passes its id to the host, which
 * decides what to show.
 */
import { Component, EventEmitter, Input, type OnInit, Output, inject } from '@angular/core';

import { CoreLoadedComponent } from '@components/loaded/loaded';
import { CoreConstants } from '@core/constants';
import { CoreLoader } from '@providers/loader/loader';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import type { AddonCalendarFilterRecord } from '../../classes/events';
import { AddonCalendarProvider } from '../../providers/calendar';
import {
  AddonCalendarHelperProvider,
  type AddonCalendarPeriod,
  type AddonCalendarPeriodAnswer,
} from '../../providers/helper';
import { AddonCalendarEventListComponent } from '../event-list/event-list';

/** What is still to come in the next weeks. */
@Component({
  selector: 'addon-calendar-upcoming-events',
  imports: [AddonCalendarEventListComponent, CoreLoadedComponent],
  template: `<core-loaded [by]="content">
    <addon-calendar-event-list
      [period]="content.value"
      [filter]="filter"
      [eventId]="eventId"
      (onEventClicked)="eventClicked($event)"
    />
  </core-loaded>`,
})
export class AddonCalendarUpcomingEventsComponent implements OnInit {
  /**
   * Plays no part in the fetch, so a change of it costs no request: the list below notices it by
   * itself.
   */
  @Input({ required: true }) filter!: AddonCalendarFilterRecord;
  @Output() readonly onEventClicked = new EventEmitter<number>();

  private readonly calendar = inject(AddonCalendarProvider);
  private readonly helper = inject(AddonCalendarHelperProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  readonly content = new CoreLoader<AddonCalendarPeriod, unknown, AddonCalendarPeriodAnswer>({
    fetch: ({ siteId, preSets }) => {
      // Read at each fetch, so a later refresh moves both ends. One reading serves both, which
      // keeps the length of the span the same.
      const now = this.timeUtils.timestamp();

      return this.helper.readPeriod(
        now,
        now + AddonCalendarProvider.DAYS_INTERVAL * CoreConstants.SECONDS_DAY,
        siteId,
        preSets,
      );
    },
    // Adds the user's own work to the answer through the same helper as the month does.
    addOwnWork: (answer, work) => this.helper.addOwnEvents(answer, work),
    invalidate: (siteId) => this.calendar.invalidateEvents(siteId),
    errorMessage: 'addon.calendar.errorloadevents',
  });

  /** The event that was opened last. */
  eventId?: number;

  ngOnInit(): void {
    void this.content.load();
  }

  refreshData(): Promise<void> {
    return this.content.refresh();
  }

  protected eventClicked(eventId: number): void {
    // Nothing here clears it, so the event stays marked until another one is opened.
    this.eventId = eventId;
    this.onEventClicked.emit(eventId);
  }
}
