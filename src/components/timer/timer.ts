import { Component, EventEmitter, Input, type OnChanges, type OnDestroy, Output, numberAttribute, signal } from '@angular/core';

import { CoreTranslatePipe } from '@pipes/translate';

import { CoreIconComponent } from '../icon/icon';

/** Counts down to a time of the server and says when it is up. */
@Component({
  selector: 'core-timer',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `<div class="core-timer" role="timer">
    <core-icon name="timer" />
    @if (timeLeft() > 0) {
      @if (timerText) {
        <span>{{ timerText }}</span>
      }
      <span>{{ timeLeft() }}</span>
    } @else {
      <span class="core-timesup">{{ 'core.timesup' | translate }}</span>
    }
  </div>`,
})
export class CoreTimerComponent implements OnChanges, OnDestroy {
  /** In seconds. */
  @Input({ transform: numberAttribute }) endTime = 0;
  @Input() timerText?: string;
  @Input() timeLeftClass?: string;
  /** "center" or "right". */
  @Input() align?: string;

  @Output() readonly finished = new EventEmitter<void>();

  protected readonly timeLeft = signal(0);
  private interval?: ReturnType<typeof setInterval>;

  ngOnChanges(): void {
    clearInterval(this.interval);
    this.interval = setInterval(() => this.tick(), 1000);
    this.tick();
  }

  ngOnDestroy(): void {
    clearInterval(this.interval);
  }

  private tick(): void {
    this.timeLeft.set(Math.max(0, this.endTime - Math.round(Date.now() / 1000)));
    if (!this.timeLeft()) {
      clearInterval(this.interval);
      this.finished.emit();
    }
  }
}
