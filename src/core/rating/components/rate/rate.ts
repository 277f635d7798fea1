/*
 * Lets the user choose a rating from a scale and keeps the field in step with both the site and
 * the device's offline queue. A choice goes to `addRating`; once no sending is under way, a
 * look-up decides what the field shows: a rating that still waits, or else the one of the site.
 * Changed inputs and changes of the queue start the same look-up. Two counters keep these
 * overlapping runs apart, so that an older result can't overwrite a newer choice.
 */
import { Component, EventEmitter, Input, type OnChanges, type OnDestroy, Output, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonItem } from '@ionic/angular/ion-item';
import { IonSelect } from '@ionic/angular/ion-select';
import { IonSelectOption } from '@ionic/angular/ion-select-option';

import { CoreOfflineItemComponent } from '@components/offline-item/offline-item';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { isWaiting } from '@providers/offline/item';
import { type CoreOfflineItem, CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { isSamePlace, itemOf, placeOf } from '../../place';
import { CoreRatingOfflineProvider, type CoreRatingWork } from '../../providers/offline';
import { CoreRatingProvider } from '../../providers/rating';
import type { CoreRatingInfoRecord, CoreRatingItemRecord, CoreRatingScaleRecord } from '../../server';

/** Lets the user rate an item, and shows what they have given. */
@Component({
  selector: 'core-rating-rate',
  imports: [CoreOfflineItemComponent, CorePipesModule, FormsModule, IonItem, IonSelect, IonSelectOption],
  template: `@if (item && scale && !disabled && (item.canrate || hasRating)) {
    <ion-item class="ion-text-wrap" lines="none">
      <ion-select
        interface="action-sheet"
        [placeholder]="'core.rating.notrated' | translate"
        [cancelText]="'core.cancel' | translate"
        [interfaceOptions]="{ header: 'core.rating.rating' | translate }"
        [disabled]="!item.canrate"
        [(ngModel)]="rating"
        (ngModelChange)="userRatingChanged()"
      >
        <div slot="label">{{ 'core.rating.rating' | translate }}</div>
        @if (hasRating) {
          <ion-select-option [value]="null">{{ 'core.rating.notrated' | translate }}</ion-select-option>
        }
        @for (choice of scale.items; track choice.value) {
          <ion-select-option [value]="choice.value">{{ choice.name | corePlain }}</ion-select-option>
        }
      </ion-select>
    </ion-item>
    @if (waiting) {
      @if (waiting.isRefused) {
        <p dir="auto">{{ refusedName }}</p>
      }
      <core-offline-item [item]="waiting" />
    }
  }`,
  styleUrl: '../rating.scss',
})
export class CoreRatingRateComponent implements OnChanges, OnDestroy {
  @Input() ratingInfo?: CoreRatingInfoRecord | null;
  @Input() contextLevel!: string;
  @Input() instanceId!: number | string;
  @Input() itemId!: number | string;
  /** What the item belongs to: the discussion of a post. */
  @Input() itemSetId: number | string = 0;
  @Input() courseId?: number | string;
  /** `assessed` and `scale` of the activity. */
  @Input() aggregateMethod?: number | string;
  @Input() scaleId?: number | string;
  /** Who has written the item. */
  @Input() userId?: number | string;
  /** What waits on the device is being looked up, or no longer. */
  @Output() readonly onLoading = new EventEmitter<boolean>();
  /** The site has the user's rating. */
  @Output() readonly onUpdate = new EventEmitter<void>();

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly offline = inject(CoreRatingOfflineProvider);
  private readonly ratings = inject(CoreRatingProvider);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  private readonly translate = inject(CoreTranslateProvider);

  item?: CoreRatingItemRecord;
  scale?: CoreRatingScaleRecord;
  rating?: number | null;
  /** The site knows no ratings. */
  readonly disabled = !this.ratings.areRatingsEnabledInSite();
  protected waiting?: CoreOfflineItem<CoreRatingWork>;

  /**
   * Number of the latest look-up, by which an earlier one that ends late knows that it is
   * outdated.
   */
  private lookUps = 0;
  /**
   * How many calls of `addRating` are under way. While it isn't 0, events start no look-up and a
   * running one leaves the field alone.
   */
  private sendings = 0;
  /**
   * The first observer merges new numbers into the item. The second looks up again when the queue
   * changes for this place, but not during a sending, which ends with a look-up of its own.
   */
  private readonly observers = [
    this.events.on(
      CoreRatingProvider.AGGREGATE_CHANGED,
      ({ place, item }) => this.item && isSamePlace(place, placeOf(this)) && Object.assign(this.item, item),
      this.siteId,
    ),
    this.events.on(
      CoreOfflineQueue.CHANGED,
      ({ component, syncId }) =>
        !this.sendings &&
        component === this.offline.component &&
        syncId === this.offline.syncIdOf(placeOf(this)) &&
        void this.lookUp(),
      this.siteId,
    ),
  ];

  protected get hasRating(): boolean {
    // Null and undefined both mean no rating, while 0 counts as one. The site's rating comes
    // first, so the choice to take it back stays on offer after the field has been emptied.
    return (this.item?.rating ?? this.rating ?? undefined) !== undefined;
  }

  /** The rating that the site hasn't taken, since the field shows the one that counts. */
  protected get refusedName(): string {
    // The template asks for this only while something waits, so `waiting` is set here.
    const refused = this.waiting!.work.rating;

    // A refused withdrawal has the rating null, which no choice of the scale is expected to match;
    // it is then named as not rated.
    return (
      this.scale!.items.find(({ value }) => value === refused)?.name ?? this.translate.instant('core.rating.notrated')
    );
  }

  ngOnChanges(): void {
    this.item = itemOf(this);
    // Ids may come in as text: "100" finds the scale with the id 100.
    this.scale = this.ratingInfo?.scales.find(({ id }) => id === Number(this.scaleId));
    void this.lookUp();
  }

  ngOnDestroy(): void {
    this.observers.forEach((observer) => observer.off());
  }

  /** The last choice counts, however slow the site is. */
  async userRatingChanged(): Promise<void> {
    // Everything is read before the first `await`, since a further tap changes `rating` meanwhile.
    // An undefined rating is sent as null.
    const { rating = null, itemSetId, courseId, userId, waiting } = this;
    // What waits or is on its way knows already which rating of the site it replaces.
    const isFirst = !this.sendings && !(waiting && isWaiting(waiting));
    this.sendings++;
    try {
      // Only the first of several choices passes on the site's rating as this component knows it,
      // with null for none. If 10 is still being sent when 20 is chosen, 20 passes undefined
      // instead.
      const item = await this.ratings.addRating(
        {
          ...placeOf(this),
          rating,
          itemsetid: Number(itemSetId) || 0,
          courseid: Number(courseId) || 0,
          userid: Number(userId) || 0,
        },
        this.siteId,
        isFirst ? { rating: this.item?.rating ?? null } : undefined,
      );
      // Without an item in return there is no `onUpdate`, since the site can't be said to have the
      // rating.
      if (item) {
        this.onUpdate.emit();
      }
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.rating.errorrate', true);
    }
    // After three quick taps the counter goes from 3 down to 0, and only the call that ends last
    // looks up. A failed call gets here too, so the field then drops a choice that was neither
    // taken nor kept.
    if (!--this.sendings) {
      await this.lookUp();
    }
  }

  /** Shows what waits on the device, or else what the site has. */
  private async lookUp(): Promise<void> {
    const lookUp = ++this.lookUps;
    this.onLoading.emit(true);
    // Without an item, or on a site without ratings, the queue isn't asked at all.
    const waiting = this.item && !this.disabled ? await this.offline.getRating(placeOf(this), this.siteId) : undefined;
    // If look-up 2 starts while 1 is still reading, 1 finds the counter at 2 and changes nothing.
    // A choice made during the reading is likewise left in the field.
    if (lookUp === this.lookUps && !this.sendings) {
      this.waiting = waiting;
      // A waiting null shows as not rated, even if the site still has a rating. A refused one
      // gives way to the site's, and the template names it below the field.
      this.rating = waiting && !waiting.isRefused ? waiting.work.rating : this.item?.rating;
    }
    this.onLoading.emit(false);
  }
}
