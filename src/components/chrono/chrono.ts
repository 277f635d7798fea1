import {
  Component,
  EventEmitter,
  Input,
  type OnChanges,
  type OnDestroy,
  Output,
  type SimpleChanges,
  signal,
} from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CoreSecondsToHMSPipe } from '@pipes/seconds-to-hms';

/** In milliseconds. */
const TICK = 200;

/** Shows how long something has been running. */
@Component({
  selector: 'core-chrono',
  imports: [CoreSecondsToHMSPipe],
  template: `<span role="timer" translate="no">{{ time() / 1000 | coreSecondsToHMS }}</span>`,
  styles: `
    :host {
      font-variant-numeric: tabular-nums;
    }
  `,
})
export class CoreChronoComponent implements OnChanges, OnDestroy {
  @Input({ transform: flag }) running: Flag = false;
  /** In milliseconds. The clock stops there. */
  @Input() endTime?: number | string;
  /** Turning it on sets the clock back to zero. */
  @Input({ transform: flag }) reset: Flag = false;

  @Output() readonly onEnd = new EventEmitter<void>();

  /** In milliseconds. */
  protected readonly time = signal(0);

  private interval?: ReturnType<typeof setInterval>;
  private last = 0;

  ngOnChanges({ running, reset }: SimpleChanges): void {
    if (running && !this.running && !running.firstChange && !this.isOver()) {
      // The moments since the last tick count too.
      this.time.update((time) => time + performance.now() - this.last);
    }
    if (reset && this.reset) {
      this.time.set(0);
    }
    if (running || reset) {
      this.hold();
      if (this.running && !this.isOver()) {
        this.last = performance.now();
        this.interval = setInterval(() => this.tick(), TICK);
      }
    }
  }

  ngOnDestroy(): void {
    this.hold();
  }

  private tick(): void {
    const now = performance.now();
    this.time.update((time) => time + now - this.last);
    this.last = now;

    if (this.isOver()) {
      this.time.set(Number(this.endTime));
      this.hold();
      this.onEnd.emit();
    }
  }

  private isOver(): boolean {
    return Number(this.endTime) > 0 && this.time() >= Number(this.endTime);
  }

  private hold(): void {
    clearInterval(this.interval);
  }
}
