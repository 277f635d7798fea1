import { Component, EventEmitter, Input, type OnChanges, Output, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreUtilsProvider } from '@providers/utils/utils';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import type { AddonBlockTimelineEventRecord } from '../../server';

interface DayGroup {
  /** In seconds. */
  dayTimestamp: number;
  events: AddonBlockTimelineEventRecord[];
}

/** Events of a time range, under the day on which they fall due. */
@Component({
  selector: 'addon-block-timeline-events',
  imports: [
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonItem,
    IonLabel,
    IonList,
    IonSpinner,
  ],
  templateUrl: 'events.html',
  styleUrl: 'events.scss',
})
export class AddonBlockTimelineEventsComponent implements OnChanges {
  @Input() events: AddonBlockTimelineEventRecord[] = [];
  @Input() showCourse?: boolean | string;
  @Input() canLoadMore = false;
  /** Times in seconds; without an end the range is open. */
  @Input() from = 0;
  @Input() to?: number;
  @Output() readonly loadMore = new EventEmitter<void>();

  filteredEvents: DayGroup[] = [];
  empty = false;
  loadingMore = false;

  private readonly contentLinks = inject(CoreContentLinksHelperProvider);
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly nav = inject(CoreNavController, { optional: true }) ?? undefined;
  private readonly utils = inject(CoreUtilsProvider);

  protected get withCourse(): boolean {
    return this.utils.isTrueOrOne(this.showCourse);
  }

  ngOnChanges(): void {
    const groups: DayGroup[] = [];

    for (const event of filterByRange(this.events, this.from, this.to)) {
      const day = new Date(event.timesort * 1000).setHours(0, 0, 0, 0) / 1000;
      const last = groups[groups.length - 1];

      if (last?.dayTimestamp === day) {
        last.events.push(event);
      } else {
        groups.push({ dayTimestamp: day, events: [event] });
      }
    }

    this.filteredEvents = groups;
    this.empty = !groups.length;
    this.loadingMore = false;
  }

  protected isOverdue({ timesort }: AddonBlockTimelineEventRecord): boolean {
    return timesort < this.time.timestamp();
  }

  loadMoreEvents(): void {
    this.loadingMore = true;
    this.loadMore.emit();
  }

  /** Opens what the application knows itself, and the site's own page for everything else. */
  async action(event: Event, url: string): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    await this.contentLinks.openTapped(url, this.nav);
  }
}

export function filterByRange(
  events: AddonBlockTimelineEventRecord[],
  from: number,
  to?: number,
): AddonBlockTimelineEventRecord[] {
  return events.filter(({ timesort }) => timesort >= from && (to === undefined || timesort < to));
}
