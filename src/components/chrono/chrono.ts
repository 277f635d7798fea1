import { Component, EventEmitter, Input, Output } from '@angular/core';

import { flag } from '@classes/flag';

/** A running clock, in milliseconds. */
@Component({
  selector: 'core-chrono',
  template: `<span role="timer">{{ time / 1000 }}</span>`,
})
export class CoreChronoComponent {
  @Input({ transform: flag }) running = false;
  /** The clock stops here. */
  @Input() endTime?: number;
  /** Turning it on sets the clock back to zero. */
  @Input({ transform: flag }) reset = false;

  @Output() readonly onEnd = new EventEmitter<void>();

  protected time = 0;
}
