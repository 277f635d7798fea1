import {
  Component,
  EventEmitter,
  Input,
  type OnChanges,
  type OnDestroy,
  Output,
  type SimpleChanges,
  inject,
} from '@angular/core';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { isRefusal } from '@classes/errors';
import { type Flag, flagOn } from '@classes/flag';
import { injectPageNav } from '@directives/page-nav';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CorePageVisibility } from '@providers/nav/page-view';

import { CoreCommentsProvider, areaOf } from '../../providers/comments';
import { CoreCommentsOfflineProvider } from '../../providers/offline';

const IDENTITY = ['contextLevel', 'instanceId', 'component', 'itemId', 'area'];

/** How many comments something has, and the way to them. */
@Component({
  selector: 'core-comments',
  imports: [CorePipesModule, IonSpinner],
  template: `@if (!disabled) {
    @if (!commentsLoaded && displaySpinner) {
      <ion-spinner name="crescent" [attr.aria-label]="'core.loading' | translate" />
    } @else if (countError) {
      <p class="core-hint">{{ 'core.comments.commentsnotworking' | translate }}</p>
    } @else {
      <button type="button" class="core-text-button" (click)="openComments($event)">
        @if (isUnknown) {
          {{ 'core.comments.comments' | translate }}
        } @else {
          {{ 'core.comments.commentscount' | translate: { $a: commentsCount } }}
        }
      </button>
    }
  }`,
  styles: `
    :host {
      display: block;
    }
    .core-text-button {
      padding-inline: 0;
    }
    .core-hint,
    ion-spinner {
      margin-block: var(--space-2);
    }
  `,
})
export class CoreCommentsCommentsComponent implements OnChanges, OnDestroy {
  @Input() contextLevel!: string;
  @Input() instanceId!: number | string;
  @Input() component!: string;
  @Input() itemId!: number | string;
  @Input() area?: string;
  /** Of the page with the comments. */
  @Input() title?: string;
  @Input({ transform: flagOn }) displaySpinner: Flag = true;
  @Input() courseId?: number | string;
  /** Came with what the item stands in, so the site isn't asked for each item. */
  @Input() count?: number | null;
  /** The number of comments is being fetched, or no longer. */
  @Output() readonly onLoading = new EventEmitter<boolean>();

  private readonly comments = inject(CoreCommentsProvider);
  private readonly getNav = injectPageNav();
  private readonly offline = inject(CoreCommentsOfflineProvider);
  /** The user has commented here: the number that was given may be older than that. */
  private hasOwnWork = false;
  private readonly asked = new CoreLoader<number>({
    fetch: async ({ siteId, preSets }) =>
      this.isGiven && !this.hasOwnWork ? this.count! : this.comments.countItemComments(...this.place, siteId, preSets),
    addOwnWork: async (total, { getItems }) => {
      const items = (await getItems(this.offline, this.syncId)).filter(({ isRefused }) => !isRefused);
      this.hasOwnWork ||= items.length > 0;

      return items.reduce((sum, { work, isTaken, answer }) => {
        // The user is changing one that the site has already.
        const isCounted = !isTaken && !!answer;

        return sum + (work.commentid ? -1 : isCounted ? 0 : 1);
      }, total);
    },
    invalidate: (siteId) => this.comments.invalidateCommentsData(...this.place, siteId),
    errorMessage: 'core.comments.commentsnotworking',
  });
  private readonly refreshes = inject(CorePageVisibility, { optional: true })?.refreshed.subscribe(() => {
    void this.doRefresh();
  });

  /** The site has no comments. */
  readonly disabled = !this.comments.areCommentsEnabledInSite();

  get commentsCount(): number | string {
    const { value } = this.asked;

    return (this.hasOwnWork ? value : undefined) ?? this.count ?? value ?? '';
  }

  get commentsLoaded(): boolean {
    return this.isGiven || this.asked.loaded;
  }

  /** The site gives none to this user. */
  get countError(): boolean {
    return this.isUnknown && isRefusal(this.asked.error);
  }

  /** Their number can't be had now, but comments can be written. */
  protected get isUnknown(): boolean {
    return !this.isGiven && !!this.asked.error;
  }

  private get place(): [string, number | string, string, number | string, string | undefined] {
    return [this.contextLevel, this.instanceId, this.component, this.itemId, this.area];
  }

  private get syncId(): string {
    return this.offline.syncIdOf(areaOf(...this.place));
  }

  ngOnChanges(changes: SimpleChanges): void {
    const isOther = IDENTITY.some((name) => name in changes);
    this.hasOwnWork &&= !isOther;
    if (!this.disabled && (isOther || (this.isGiven && !this.hasOwnWork))) {
      const loading = this.asked.restart();
      if (!this.isGiven) {
        void this.reportLoading(loading);
      }
    }
  }

  ngOnDestroy(): void {
    this.refreshes?.unsubscribe();
  }

  /** A count that was given is given again. */
  async doRefresh(): Promise<void> {
    if (!this.isGiven || this.hasOwnWork) {
      await this.ask();
    }
  }

  /** @param event Of the tap, which is not to open anything else. */
  openComments(event?: Event): void {
    event?.preventDefault();
    event?.stopPropagation();
    if (!this.disabled) {
      const { contextLevel, instanceId, component: componentName, itemId, area, title, courseId } = this;
      void this.getNav()?.push('CoreCommentsViewerPage', {
        contextLevel,
        instanceId,
        componentName,
        itemId,
        area,
        title,
        courseId,
      });
    }
  }

  private get isGiven(): boolean {
    return typeof this.count === 'number';
  }

  private async ask(): Promise<void> {
    if (!this.disabled) {
      await this.reportLoading(this.asked.reload(true));
    }
  }

  private async reportLoading(loading: Promise<void>): Promise<void> {
    this.onLoading.emit(true);
    await loading;
    this.onLoading.emit(false);
  }
}
