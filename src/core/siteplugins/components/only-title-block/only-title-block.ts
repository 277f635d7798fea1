/*
 * Shows a block as a single line with its title. A click finds the plugin's record, builds the
 * page and its parameters from the record and the block's arguments, and goes there within the
 * site. The block itself asks the plugin for no content.
 */
import { Component, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreBlockBaseComponent } from '@core/block/classes/base-component';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreNavController } from '@providers/nav/nav-controller';

import { CoreSitePluginsBlockContent } from '../../classes/block-content';
import { pluginPage } from '../../classes/kinds';

/** A block that only leads to what a plugin shows. */
@Component({
  selector: 'core-siteplugins-only-title-block',
  imports: [CorePipesModule, IonItem, IonLabel, IonList],
  template: `<ion-list>
    <ion-item button detail (click)="gotoBlock($event)">
      <ion-label class="ion-text-wrap">
        <h2>{{ title | translate }}</h2>
      </ion-label>
    </ion-item>
  </ion-list>`,
})
export class CoreSitePluginsOnlyTitleBlockComponent extends CoreBlockBaseComponent {
  private readonly contentLinks = inject(CoreContentLinksHelperProvider);
  private readonly contents = new CoreSitePluginsBlockContent();
  /**
   * Optional, as the block may stand where no controller is provided; inject() then gives null,
   * which gotoBlock turns into undefined.
   */
  private readonly nav = inject(CoreNavController, { optional: true });

  gotoBlock(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
    // Looked up at the click, so it uses the block's inputs as they are then. Without a record
    // nothing opens.
    const record = this.contents.find(this);
    if (record) {
      const { page, pageParams } = pluginPage(record, this.contents.getArgs(this));
      void this.contentLinks.goInSite(this.nav ?? undefined, page, pageParams);
    }
  }
}
