import {
  Component,
  EventEmitter,
  Input,
  type OnChanges,
  type OnDestroy,
  Output,
  type SimpleChanges,
  computed,
  inject,
  numberAttribute,
  signal,
  untracked,
} from '@angular/core';

import { CoreSecondsToHMSPipe } from '@pipes/seconds-to-hms';
import { CoreTranslatePipe } from '@pipes/translate';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { CoreIconComponent } from '../icon/icon';

/** In seconds. From each of them on the timer looks different, and a screen reader says how much time is left. */
const THRESHOLDS = [10, 60, 300];

/** Counts down to a time of the server and says when it is up. */
@Component({
  selector: 'core-timer',
  imports: [CoreIconComponent, CoreSecondsToHMSPipe, CoreTranslatePipe],
  templateUrl: 'timer.html',
  styleUrl: 'timer.scss',
})
export class CoreTimerComponent implements OnChanges, OnDestroy {
  /** In seconds. Without it there is nothing to count down to, and nothing is shown. */
  @Input({ transform: numberAttribute }) endTime = 0;
  @Input() timerText?: string;
  /** Start of a style class: the last minute, for one, adds its seconds ("my-timer-60"). */
  @Input() timeLeftClass?: string;
  /** "center" or "right". */
  @Input() align?: string;

  @Output() readonly finished = new EventEmitter<void>();

  protected readonly timeLeft = signal(0);
  protected readonly threshold = computed(() => THRESHOLDS.find((seconds) => this.timeLeft() <= seconds));

  /**
   * The time left that is read out when a threshold is passed. It may be less than the threshold, when the screen is
   * opened later.
   */
  protected readonly announced = computed(() => (this.threshold() ? untracked(this.timeLeft) : 0));

  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private interval?: ReturnType<typeof setInterval>;

  ngOnChanges({ endTime }: SimpleChanges): void {
    if (endTime) {
      clearInterval(this.interval);
      if (!this.endTime) {
        return;
      }
      this.interval = setInterval(() => this.tick(), 1000);
      this.timeLeft.set(this.endTime - this.timeUtils.timestamp());
      if (this.timeLeft() <= 0) {
        // Its owner is in the middle of showing it.
        queueMicrotask(() => this.tick());
      }
    }
  }

  ngOnDestroy(): void {
    clearInterval(this.interval);
    this.interval = undefined;
  }

  private tick(): void {
    this.timeLeft.set(Math.max(0, this.endTime - this.timeUtils.timestamp()));
    if (!this.timeLeft() && this.interval) {
      clearInterval(this.interval);
      this.interval = undefined;
      this.finished.emit();
    }
  }
}
