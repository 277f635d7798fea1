import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePlainPipe } from '@pipes/plain';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreViewerIframePage: { title?: string; url: string; autoLogin?: string };
  }
}

/** Shows a web page inside the application. */
@Component({
  selector: 'page-core-viewer-iframe',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePlainPipe, IonContent, IonHeader, IonTitle, IonToolbar],
  template: `<ion-header>
      <ion-toolbar core-back-button
        ><ion-title
          ><bdi>{{ title | corePlain }}</bdi></ion-title
        ></ion-toolbar
      >
    </ion-header>
    <ion-content>
      @if (url) {
        <core-iframe [src]="url" />
      } @else {
        <core-loading class="core-loading-center" />
      }
    </ion-content>`,
})
export class CoreViewerIframePage implements OnInit {
  private readonly params = inject(CoreNavParams<'CoreViewerIframePage'>);
  private readonly sites = inject(CoreSitesProvider);

  readonly title = this.params.get('title');
  /** Set once it is known whether the page opens with the user signed in. */
  url?: string;

  async ngOnInit(): Promise<void> {
    const url = this.params.get('url');
    const autoLogin = this.params.get('autoLogin') || 'check';
    const site = this.sites.getCurrentSite();
    const signIn = autoLogin === 'yes' || (autoLogin === 'check' && site?.containsUrl(url));

    this.url = site && signIn ? await site.getAutoLoginUrl(url, false).catch(() => url) : url;
  }
}
