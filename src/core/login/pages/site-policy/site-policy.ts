import { Component, type OnInit, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreSite } from '@classes/site';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreLoginHelperProvider } from '../../providers/helper';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreLoginSitePolicyPage: { siteId: string };
  }
}

/** Web views don't show them; the link hands them to the system. */
const DOCUMENTS = /\.(pdf|docx?|odt|rtf|pages|epub)([?#]|$)/i;

/** Shows the policy of a site, which the user has to agree to before anything else works. */
@Component({
  selector: 'page-core-login-site-policy',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonButton,
    IonContent,
    IonFooter,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'site-policy.html',
  styles: `
    .core-policy-document {
      /* Only the document scrolls, also where the page is a window. */
      height: min(55vh, 22rem);
      overflow: hidden;
      border: 1px solid var(--line);
      border-radius: var(--radius-l);
      /* Documents of sites are written for white paper. */
      background: #fff;
    }
  `,
})
export class CoreLoginSitePolicyPage implements OnInit {
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  /** The page stands over the open application, to which the user returns. */
  private readonly modal = inject(CoreModalRef, { optional: true });
  private readonly sites = inject(CoreSitesProvider);

  readonly siteId: string = inject(CoreNavParams<'CoreLoginSitePolicyPage'>).get('siteId');
  sitePolicy = '';
  showInline = false;
  policyLoaded = false;
  /** The user has gone to the site to agree there. */
  isOnSite = false;
  private site?: CoreSite;

  async ngOnInit(): Promise<void> {
    try {
      this.site = await this.sites.getSite(this.siteId);
      this.sitePolicy = await this.loginHelper.getSitePolicy(this.site);
      this.showInline = !DOCUMENTS.test(this.sitePolicy);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.login.errorpolicy', true);
      await this.cancel();
    }
    this.policyLoaded = true;
  }

  async accept(): Promise<void> {
    const loading = this.domUtils.showModalLoading('core.sending', true);
    try {
      await this.loginHelper.agreeToSitePolicy(this.site!);
      await this.goOn();
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.login.errorpolicy', true);
    } finally {
      loading.dismiss();
    }
  }

  openSite(): void {
    this.loginHelper
      .openInAppForEdit(this.siteId, '/', undefined, true)
      .catch((error) => this.domUtils.showErrorModal(error));
    this.isOnSite = true;
  }

  async goOn(): Promise<void> {
    // Every answer until now was a refusal.
    await this.site!.invalidateWsCache();
    await (this.modal ? this.modal.dismiss() : this.loginHelper.goToSiteInitialPage());
  }

  async cancel(event?: Event): Promise<void> {
    await (event ? this.loginHelper.leaveSite() : this.sites.logout());
  }
}
