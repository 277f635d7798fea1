import { Component, Input, type OnChanges, inject, signal } from '@angular/core';

import { CoreFilterProvider } from '@providers/filter/filter';

/** Tells the user which site a login page belongs to. */
@Component({
  selector: 'core-login-site-title',
  template: `@if (name) {
      <h1 class="core-title">{{ formattedName() }}</h1>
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
export class CoreLoginSiteTitleComponent implements OnChanges {
  /** As the site gives it, maybe in several languages. */
  @Input() name?: string;
  @Input({ required: true }) url!: string;

  protected readonly formattedName = signal('');
  private readonly filter = inject(CoreFilterProvider);

  async ngOnChanges(): Promise<void> {
    const { name } = this;
    const formatted = await this.filter.formatSiteName(name);
    if (name === this.name) {
      this.formattedName.set(formatted);
    }
  }
}
