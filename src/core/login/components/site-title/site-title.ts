import { Component, Input } from '@angular/core';

import { CoreDirectivesModule } from '.@directives/directives.module';

/** Tells the user which site a login page belongs to. */
@Component({
  selector: 'core-login-site-title',
  imports: [CoreDirectivesModule],
  template: `@if (name) {
      <h1 class="core-title"><core-format-text [text]="name" [filter]="false" /></h1>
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
  @Input() name?: string;
  @Input({ required: true }) url!: string;
}
