import { Component, type OnInit, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreLoginHelperProvider } from '@core/login/providers/helper';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider, type CoreStoredSiteRecord } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreContentLinksChooseSitePage: { url: string };
  }
}

/** Asks on which account a link is to be opened. */
@Component({
  selector: 'page-core-content-links-choose-site',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonButton,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'choose-site.html',
})
export class CoreContentLinksChooseSitePage implements OnInit {
  readonly url: string = inject(CoreNavParams<'CoreContentLinksChooseSitePage'>).get('url');
  sites: CoreStoredSiteRecord[] = [];
  loaded = false;

  private readonly contentLinks = inject(CoreContentLinksHelperProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly filter = inject(CoreFilterProvider);
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly sitesProvider = inject(CoreSitesProvider);

  async ngOnInit(): Promise<void> {
    try {
      this.sites = this.filter.formatSiteNames(await this.contentLinks.getAccountsFor(this.url));
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errordatabase', true);
    }
    this.loaded = true;
  }

  /** What the application can do with the address shows once the account is open. */
  async siteClicked(siteId: string): Promise<void> {
    // The page below is asked whether it can be left, and shows why not.
    await this.nav.pop({ animate: false });
    await this.loginHelper.redirect('', {}, siteId, this.url);
  }

  async cancel(): Promise<void> {
    if (this.nav.canGoBack()) {
      await this.nav.pop();

      return;
    }
    await this.sitesProvider.logout().catch(() => undefined);
    await this.nav.setRoot('CoreLoginSitesPage');
  }
}
