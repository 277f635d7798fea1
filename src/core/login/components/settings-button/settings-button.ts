import { Component, inject } from '@angular/core';

import { CoreIconComponent } from '@components/icon/icon';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CorePagesProvider } from '@providers/nav/pages';

const PAGE = 'CoreSettingsListPage';

/** Opens the settings of the application, which users may need before they can sign in. */
@Component({
  selector: 'core-login-settings-button',
  imports: [CoreIconComponent, CorePipesModule],
  template: `@if (isOffered) {
    <button
      type="button"
      class="core-icon-button"
      [attr.aria-label]="'core.mainmenu.appsettings' | translate"
      (click)="open()"
    >
      <core-icon name="cog" />
    </button>
  }`,
  host: { slot: 'end' },
})
export class CoreLoginSettingsButtonComponent {
  private readonly nav = inject(CoreNavController);
  /** A build may come without them. */
  protected readonly isOffered = inject(CorePagesProvider).has(PAGE);

  protected open(): void {
    void this.nav.push(PAGE);
  }
}
