import { Injectable, Injector, inject } from '@angular/core';

import type { CoreWSError } from '@classes/errors';
import { CoreEventsProvider } from '@providers/events';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { untilKeysRest } from '@providers/utils/typing';

import { CoreLoginHelperProvider } from './helper';

interface Demand {
  siteId: string;
  error: CoreWSError;
}

/**
 * Notices that the site refuses the current account, and opens the page that helps. It opens over everything else, so
 * that the user goes on where the session had ended, with every word that was typed.
 */
@Injectable({ providedIn: 'root' })
export class CoreLoginSessionProvider {
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly injector = inject(Injector);
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly sites = inject(CoreSitesProvider);
  private isOpen = false;

  watch(): void {
    this.events.on(CoreEventsProvider.SESSION_EXPIRED, (demand) => this.sessionExpired(demand));
    this.events.on(CoreEventsProvider.PASSWORD_CHANGE_FORCED, (demand) =>
      this.open(demand, 'CoreLoginChangePasswordPage'),
    );
    this.events.on(CoreEventsProvider.SITE_POLICY_NOT_AGREED, (demand) =>
      this.open(demand, 'CoreLoginSitePolicyPage', () => ({ siteId: demand.siteId })),
    );
  }

  private sessionExpired(demand: Demand): void {
    const { siteId, error } = demand;
    const site = this.sites.getCurrentSite();

    if (site?.getId() === siteId && error.errorcode !== 'invalidtoken' && !site.isLoggedOut()) {
      // The site has taken the account away: what is stored of it must not open again without a login.
      site.setLoggedOut(true);
      error.announced = true;
      this.domUtils.showErrorModal(error.message);
      void this.sites.setSiteLoggedOut(siteId, true).finally(() => this.sites.logout());
    } else {
      this.open(demand, 'CoreLoginReconnectPage', () => this.loginHelper.getReconnectParams(site!));
    }
  }

  private open({ siteId, error }: Demand, page: string, getParams: () => object | Promise<object> = () => ({})): void {
    const site = this.sites.getCurrentSite();
    if (site?.getId() !== siteId) {
      return;
    }
    // Whoever made the call learns of the failure, but the user needs no dialog beside the page.
    error.announced = true;

    if (!this.isOpen && !site.isLoggedOut()) {
      this.isOpen = true;
      void this.show(siteId, page, getParams).finally(() => (this.isOpen = false));
    }
  }

  private async show(siteId: string, page: string, getParams: () => object | Promise<object>): Promise<void> {
    const params = await getParams();
    // The rest of the sentence would be lost.
    await untilKeysRest();

    if (siteId === this.sites.getCurrentSiteId()) {
      // The stack inside must not pass for the root one.
      const injector = Injector.create({
        parent: this.injector,
        providers: [{ provide: CoreNavController, useValue: this.navigator.getRoot() }],
      });
      await this.navigator.openModal('CoreLoginGatePage', { page, params }, { stays: true }, injector);
      if (siteId === this.sites.getCurrentSiteId()) {
        this.sites.getCurrentSite()!.noteRenewal();
        this.events.trigger(CoreEventsProvider.SESSION_RENEWED, {}, siteId);
      }
    }
  }
}
