/*
 * Shows a single item with the block's title and follows the block's link when it is tapped.
 * Title, link and parameters are inherited inputs, and as no loader is set, the block counts as
 * loaded at once and a refresh does nothing.
 */
import { Component, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavController } from '@providers/nav/nav-controller';

import { CoreBlockBaseComponent } from '../../classes/base-component';

/** A block that is only the way to a page. */
@Component({
  selector: 'core-block-only-title',
  imports: [CorePipesModule, IonItem, IonLabel, IonList],
  template: `<ion-list>
    <ion-item button detail [disabled]="!link" (click)="gotoBlock($event)">
      <ion-label class="ion-text-wrap">
        <h2>{{ title | translate }}</h2>
      </ion-label>
    </ion-item>
  </ion-list>`,
})
export class CoreBlockOnlyTitleComponent extends CoreBlockBaseComponent {
  private readonly contentLinks = inject(CoreContentLinksHelperProvider);
  /**
   * Null where no navigation controller is provided; `gotoBlock` turns that into undefined for the
   * helper.
   */
  private readonly nav = inject(CoreNavController, { optional: true });

  gotoBlock(event: Event): void {
    event.preventDefault();
    event.stopPropagation();

    // The item is disabled without a link too; this check also narrows the type.
    if (this.link) {
      void this.contentLinks.goInSite(this.nav ?? undefined, this.link, this.linkParams);
    }
  }
}
