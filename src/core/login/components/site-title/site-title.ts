import { Component, Input } from '@angular/core';

import { CorePlainPipe } from '@pipes/plain';

/** Tells the user which site a login page belongs to. */
@Component({
  selector: 'core-login-site-title',
  imports: [CorePlainPipe],
  template: `@if (name) {
      <h1 class="core-title">{{ name | corePlain }}</h1>
      <p class="core-address">{{ url }}</p>
    } @else {
      <h1 class="core-title core-address">{{ url }}</h1>
    }`,
  styles: `
    :host {
      display: contents;
    }
  `,
})
export class CoreLoginSiteTitleComponent {
  /** As the site gives it, maybe in several languages. */
  @Input() name?: string;
  @Input({ required: true }) url!: string;
}
