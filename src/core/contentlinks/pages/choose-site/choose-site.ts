import { Component, type OnInit, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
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
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider, type CoreStoredSiteRecord } from '@providers/sites';

/** Asks on which account a link is to be opened. */
@Component({
  selector: 'page-core-content-links-choose-site',
  imports: [
    CoreComponentsModule,
    CorePipesModule,
    IonButton,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'choose-site.html',
})
export class CoreContentLinksChooseSitePage implements OnInit {
  readonly url: string = inject(CoreNavParams).get('url');
  sites: CoreStoredSiteRecord[] = [];

  private readonly loginHelper = inject(CoreLoginHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly sitesProvider = inject(CoreSitesProvider);

  async ngOnInit(): Promise<void> {
    this.sites = await this.sitesProvider.getSortedSites();
  }

  async siteClicked(siteId: string): Promise<void> {
    await this.loginHelper.redirect('', {}, siteId);
  }

  async cancel(): Promise<void> {
    await this.sitesProvider.logout().catch(() => undefined);
    await this.nav.setRoot('CoreLoginSitesPage');
  }
}
