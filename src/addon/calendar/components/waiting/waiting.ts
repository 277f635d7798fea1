import { Component, Input } from '@angular/core';

import { CoreIconComponent } from '@components/icon/icon';
import { CoreTranslatePipe } from '@pipes/translate';

/** Says that something on the page is not on the site yet or, without `what`, that the page may lack events. */
@Component({
  selector: 'addon-calendar-waiting',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `<p class="core-warning-card" role="status">
    <core-icon name="warning" />{{
      what ? ('core.hasdatatosync' | translate: { $a: what | translate }) : ('addon.calendar.errorloadsome' | translate)
    }}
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
  @Input() what?: string;
}
