import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '@components/components.module';
import { CoreLoginHelperProvider } from '@core/login/providers/helper';
import { CorePipesModule } from '@pipes/pipes.module';
import { CoreSitesProvider } from '@providers/sites';

/** The last tab of the main menu: the account, and everything that has no tab of its own. */
@Component({
  selector: 'page-core-mainmenu-more',
  imports: [CoreComponentsModule, CorePipesModule, IonContent, IonHeader, IonItem, IonLabel, IonList, IonTitle, IonToolbar],
  templateUrl: 'more.html',
})
export class CoreMainMenuMorePage {
  private readonly sites = inject(CoreSitesProvider);
  private readonly site = this.sites.getCurrentSite();

  readonly siteInfo = this.site?.getInfo();
  readonly siteName = this.site?.getSiteName() ?? '';
  readonly siteUrl = this.site?.getURL() ?? '';
  readonly logoutLabel = inject(CoreLoginHelperProvider).getLogoutLabel(this.site);

  logout(): void {
    void this.sites.logout();
  }
}
