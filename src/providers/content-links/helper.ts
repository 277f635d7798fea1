import { Injectable, inject } from '@angular/core';

import { CoreEventsProvider } from '../events';
import type { CoreNavController } from '../nav/nav-controller';
import { CoreSitesProvider } from '../sites';
import { type CoreContentLinksAction, CoreContentLinksDelegate } from './delegate';

/** Opens addresses of sites inside the application. */
@Injectable({ providedIn: 'root' })
export class CoreContentLinksHelperProvider {
  private readonly delegate = inject(CoreContentLinksDelegate);
  private readonly events = inject(CoreEventsProvider);
  private readonly sites = inject(CoreSitesProvider);

  /**
   * Resolves with whether the application took the address over. When it did not, nothing has happened, and the caller
   * chooses what to do instead.
   */
  async handleLink(url: string, username?: string, navCtrl?: CoreNavController): Promise<boolean> {
    const [first] = await this.delegate.getActionsFor(url, undefined, username);
    await first?.action(this.sites.getCurrentSiteId(), navCtrl);

    return !!first;
  }

  /** Opens a page inside the current site, on the given stack or beside the tabs of the main menu. */
  async goInSite(
    navCtrl: CoreNavController | undefined,
    pageName: string,
    pageParams: Record<string, unknown> = {},
  ): Promise<void> {
    if (navCtrl) {
      await navCtrl.push(pageName, pageParams);
    } else {
      this.events.trigger(
        CoreEventsProvider.LOAD_PAGE_MAIN_MENU,
        { redirectPage: pageName, redirectParams: pageParams },
        this.sites.getCurrentSiteId(),
      );
    }
  }

  /** The action of a link handler that opens a page. */
  pageAction(
    pageName: string,
    pageParams: Record<string, unknown> = {},
    message = 'core.view',
    icon = 'eye',
  ): CoreContentLinksAction {
    return { message, icon, action: (_siteId, navCtrl) => this.goInSite(navCtrl, pageName, pageParams) };
  }
}
