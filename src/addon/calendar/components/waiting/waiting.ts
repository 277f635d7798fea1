import { Component, Input } from '@angular/core';

import { CoreIconComponent } from '@components/icon/icon';
import { CoreTranslatePipe } from '@pipes/translate';

/** Says that something on the page is not on the site yet. */
@Component({
  selector: 'addon-calendar-waiting',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `<p class="core-warning-card" role="status">
    <core-icon name="warning" />{{ 'core.hasdatatosync' | translate: { $a: what | translate } }}
  </p>`,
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
  @Input({ required: true }) what!: string;
}
