import { Component, EventEmitter, Input, type OnDestroy, type OnInit, Output, inject } from '@angular/core';

import { CoreIconComponent } from '@components/icon/icon';
import { CoreTranslatePipe } from '@pipes/translate';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';

import { AddonModQuizOfflineProvider } from '../../providers/offline';
import { AddonModQuizSyncProvider } from '../../providers/sync';

/** In milliseconds. */
const RETRY = 15000;

/** Stands where an attempt was that is over for the user, and sends it again until the site has it. */
@Component({
  selector: 'addon-mod-quiz-waiting',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `<div class="core-card" role="status">
    <p class="core-waits"><core-icon name="time" />{{ 'addon.mod_quiz.notsentyet' | translate }}</p>
    <p>{{ (isTimeUp ? 'addon.mod_quiz.timeupwaits' : 'addon.mod_quiz.finishedwaits') | translate }}</p>
    <button type="button" class="core-button" (click)="closed.emit()">{{ 'core.close' | translate }}</button>
  </div>`,
  styles: `
    .core-waits {
      margin-top: 0;
    }
  `,
})
export class AddonModQuizWaitingComponent implements OnInit, OnDestroy {
  @Input({ required: true }) quizId!: number;
  @Input({ required: true }) attemptId!: number;
  /** The time was up before the user was done. */
  @Input({ required: true }) isTimeUp!: boolean;
  @Output() readonly sent = new EventEmitter<void>();
  /** With the reason. */
  @Output() readonly refused = new EventEmitter<unknown>();
  @Output() readonly closed = new EventEmitter<void>();

  private readonly offline = inject(AddonModQuizOfflineProvider);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  private readonly sync = inject(AddonModQuizSyncProvider);
  private readonly timer = setInterval(() => void this.sendAgain(), RETRY);
  private readonly connection = inject(CoreAppProvider).onlineChanges.subscribe(
    (isOnline) => isOnline && void this.sendAgain(),
  );
  private readonly observers = [
    inject(CoreEventsProvider).on(CoreEventsProvider.SESSION_RENEWED, () => void this.sendAgain(), this.siteId),
    inject(CoreEventsProvider).on(
      CoreOfflineQueue.CHANGED,
      ({ component, syncId }) =>
        component === this.offline.component && syncId === this.quizId && void this.checkWaiting(),
      this.siteId,
    ),
  ];

  ngOnInit(): void {
    void this.checkWaiting();
  }

  ngOnDestroy(): void {
    clearInterval(this.timer);
    this.connection.unsubscribe();
    this.observers.forEach((observer) => observer.off());
  }

  private async sendAgain(): Promise<void> {
    await this.sync.sync(this.quizId, this.siteId).catch(() => undefined);
    await this.checkWaiting();
  }

  private async checkWaiting(): Promise<void> {
    const item = await this.offline.getItem(this.quizId, this.attemptId, this.siteId);
    if (item?.isRefused) {
      this.refused.emit(item.problem);
    } else if (!item) {
      this.sent.emit();
    }
  }
}
