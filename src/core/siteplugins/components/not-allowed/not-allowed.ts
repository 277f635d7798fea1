/*
 * Shows a line with the name of the site and a button that has the permission provider ask again.
 * It keeps no answer itself: the components that show it check the provider's isAllowed() and
 * replace it when that becomes true.
 */
import { Component, inject } from '@angular/core';

import { CorePipesModule } from '.@pipes/pipes.module';

import { CoreSitePluginsPermissionProvider } from '../../providers/permission';

/** Stands where a program of the site would run, with the way to let it. */
@Component({
  selector: 'core-site-plugins-not-allowed',
  imports: [CorePipesModule],
  template: `<p role="status">
    {{ 'core.siteplugins.notallowed' | translate: { $a: permission.getSiteName() } }}
    <button type="button" class="core-text-button" (click)="permission.askAgain()">
      {{ 'core.siteplugins.decide' | translate }}
    </button>
  </p>`,
  styles: `
    p {
      margin: 0;
      padding: var(--space-4);
      color: var(--ion-color-medium);
    }
  `,
})
export class CoreSitePluginsNotAllowedComponent {
  protected readonly permission = inject(CoreSitePluginsPermissionProvider);
}
