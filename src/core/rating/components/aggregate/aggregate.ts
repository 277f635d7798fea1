/*
 * Shows the summed-up ratings of one item and opens the list of single ratings in a modal page.
 * The inputs say which item and which method are meant; each change of them finds the item and its
 * label again. Between such changes an event of the same site brings new numbers, which are laid
 * over the item that is already shown.
 */
import { Component, Injector, Input, type OnChanges, type OnDestroy, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreSitesProvider } from '@providers/sites';

import { AGGREGATES } from '../../aggregates';
import { isSamePlace, itemOf, placeOf } from '../../place';
import { CoreRatingProvider } from '../../providers/rating';
import type { CoreRatingInfoRecord, CoreRatingItemRecord } from '../../server';

/** What all ratings of an item come to, and the way to who has given what. */
@Component({
  selector: 'core-rating-aggregate',
  imports: [CorePipesModule, IonItem, IonLabel],
  template: `@if (item?.canviewaggregate && labelKey && !disabled) {
    <ion-item class="ion-text-wrap" lines="none" [button]="canOpen" [detail]="canOpen" (click)="openRatings()">
      <ion-label>
        {{ labelKey | translate }}{{ 'core.labelsep' | translate }} {{ item!.aggregatestr || '-' }}
        @if (showCount && item!.count) {
          ({{ item!.count }})
        }
      </ion-label>
    </ion-item>
  }`,
  styleUrl: '../rating.scss',
})
export class CoreRatingAggregateComponent implements OnChanges, OnDestroy {
  @Input() ratingInfo?: CoreRatingInfoRecord | null;
  @Input() contextLevel!: string;
  @Input() instanceId!: number | string;
  @Input() itemId!: number | string;
  @Input() courseId?: number | string;
  /** `assessed` and `scale` of the activity. */
  @Input() aggregateMethod?: number | string;
  @Input() scaleId?: number | string;

  private readonly injector = inject(Injector);
  private readonly navigator = inject(CoreNavigatorProvider);

  item?: CoreRatingItemRecord;
  /** Empty when the items of the activity aren't rated. */
  labelKey = '';
  /** A number of ratings needs no other number beside it. */
  showCount = false;
  readonly disabled = !inject(CoreRatingProvider).areRatingsEnabledInSite();

  /**
   * The event reaches every such component of the site, so the place is compared first. Before the
   * first `ngOnChanges` there is no item, and nothing happens. The new values are merged into the
   * item, so fields that the event doesn't carry keep their values.
   */
  private readonly observer = inject(CoreEventsProvider).on(
    CoreRatingProvider.AGGREGATE_CHANGED,
    ({ place, item }) => this.item && isSamePlace(place, placeOf(this)) && Object.assign(this.item, item),
    inject(CoreSitesProvider).getCurrentSiteId(),
  );

  /**
   * A count of 0, or a missing one, keeps the list closed even for those who may see it.
   */
  protected get canOpen(): boolean {
    return !!this.ratingInfo?.canviewall && !!this.item?.count;
  }

  ngOnChanges(): void {
    // A missing method becomes NaN, which has no entry, just as 0 has none: the label stays empty
    // and the template draws nothing. With "1" the label is `core.rating.aggregateaverage`.
    const method = AGGREGATES[Number(this.aggregateMethod)];
    this.item = itemOf(this);
    this.labelKey = method ? `core.rating.aggregate${method}` : '';
    this.showCount = method !== 'count';
  }

  ngOnDestroy(): void {
    this.observer.off();
  }

  openRatings(): void {
    // The template binds the click even when the entry isn't a button, so the condition is needed
    // here too.
    if (this.canOpen) {
      const params = { place: placeOf(this), courseId: Number(this.courseId) || undefined };
      void this.navigator.openModal('CoreRatingRatingsPage', params, {}, this.injector);
    }
  }
}
