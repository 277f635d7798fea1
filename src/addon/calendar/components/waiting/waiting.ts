import { Component, Input } from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CoreIconComponent } from '@components/icon/icon';
import { CoreUnsentComponent } from '@components/unsent/unsent';
import { CoreTranslatePipe } from '@pipes/translate';

/** Says that something on the page is not on the site yet or, without `what`, that the page may lack events. */
@Component({
  selector: 'addon-calendar-waiting',
  imports: [CoreIconComponent, CoreTranslatePipe, CoreUnsentComponent],
  template: `@if (what) {
      <core-unsent
        [waiting]="!refused"
        [text]="'core.hasdatatosync' | translate: { $a: what | translate }"
        [refused]="!!refused"
      />
    } @else {
      <p class="core-warning-card" role="status">
        <core-icon name="warning" />{{ 'addon.calendar.errorloadsome' | translate }}
      </p>
    }`,
  styles: `
    :host {
      display: block;
      margin: var(--space-3) max(var(--space-4), (100% - 45rem) / 2) 0;
    }

    p {
      margin: 0;
    }
  `,
})
export class AddonCalendarWaitingComponent {
  /** Translation key of the name of what has the work. */
  @Input() what?: string;
  /** The site won't take it. */
  @Input({ transform: flag }) refused: Flag = false;
}
