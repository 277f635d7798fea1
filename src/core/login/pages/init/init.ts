import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';

import type { CoreSite } from '@classes/site';
import { WebDatabases } from '@platform/database/web-databases';
import { SplashScreen } from '@platform/plugins';
import { CoreInitDelegate } from '@providers/init';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreRestartProvider } from '@providers/restart';
import { CoreSitesProvider } from '@providers/sites';

import { CoreLoginHelperProvider } from '../../providers/helper';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreLoginInitPage: {};
  }
}

/** A site that keeps failing to open must not keep the user on the start screen. */
const MAX_DECISIONS = 3;

/**
 * Decides where the application opens. The logo that the user sees meanwhile stands in `index.html`: there it shows long
 * before this page.
 */
@Component({
  selector: 'page-core-login-init',
  template: '',
  styles: `
    :host {
      background: none;
    }
  `,
})
export class CoreLoginInitPage implements OnInit, OnDestroy {
  private readonly databases = inject(WebDatabases);
  private readonly init = inject(CoreInitDelegate);
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly sites = inject(CoreSitesProvider);
  private readonly splashScreen = inject(SplashScreen);
  private readonly nextStep = inject(CoreRestartProvider).takeNextStep();
  private decisions = 0;

  async ngOnInit(): Promise<void> {
    this.splashScreen.hide();
    await this.init.ready();
    const next = await this.nextStep;
    // There is nothing to see here for whoever doesn't want to wait for an account.
    if (!next?.siteId || !(await this.loginHelper.goOn({ ...next, siteId: next.siteId }))) {
      await this.loadPage();
    }
  }

  ngOnDestroy(): void {
    document.getElementById('start')?.remove();
    this.databases.loadEngine();
    this.init.firstScreenOpened();
  }

  async loadPage(): Promise<void> {
    const site = this.sites.getCurrentSite();

    if (!site || ++this.decisions > MAX_DECISIONS) {
      await this.nav.setRoot('CoreLoginSitesPage');

      return;
    }
    if (this.loginHelper.isSiteLoggedOut()) {
      await this.sites.logout();

      return this.loadPage();
    }

    try {
      await this.loginHelper.goToSiteInitialPage();
    } catch {
      return this.loadPage();
    }
    void this.init.firstScreen().then(() => this.checkVersion(site));
  }

  /** Nobody waits for the site's answer. When it asks for a newer application, the session ends as soon as it says so. */
  private checkVersion(site: CoreSite): void {
    site
      .getPublicConfig()
      // The user may have gone on to another account since.
      .then((config) =>
        site === this.sites.getCurrentSite() ? this.sites.checkRequiredMinimumVersion(config) : undefined,
      )
      .catch(() => undefined);
  }
}
