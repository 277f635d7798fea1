import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';

import { CorePipesModule } from '@pipes/pipes.module';
import { WebDatabases } from '@platform/database/web-databases';

/** Says why the application can't get at its data, and offers the way on. */
@Component({
  selector: 'core-database-state',
  imports: [CorePipesModule],
  template: `@if (state() === 'elsewhere' || state() === 'lost' || state() === 'failed') {
    <div class="core-cover" role="alertdialog" aria-modal="true" aria-labelledby="core-database-title">
      <div class="core-cover-card">
        <h1 id="core-database-title" class="core-title">
          {{ (state() === 'failed' ? 'core.opendatabase' : 'core.openelsewhere') | translate }}
        </h1>
        <p>{{ (state() === 'failed' ? 'core.opendatabasedesc' : 'core.openelsewheredesc') | translate }}</p>
        <button type="button" class="core-button" (click)="continue()">
          {{ (state() === 'failed' ? 'core.tryagain' : 'core.usehere') | translate }}
        </button>
      </div>
    </div>
  }`,
})
export class CoreDatabaseStateComponent {
  private readonly databases = inject(WebDatabases);
  protected readonly state = toSignal(this.databases.state, { requireSync: true });

  async continue(): Promise<void> {
    const state = this.state();
    await this.databases.takeOver();

    // Another tab may have changed what this page keeps in memory, or the start has gone on without its data.
    if (state !== 'elsewhere' && this.databases.state.value === 'ready') {
      location.reload();
    }
  }
}
