import { Injectable, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import { CoreLoginHelperProvider } from '@core/login/providers/helper';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';

/** Opens addresses of sites that come from outside the application. */
@Injectable({ providedIn: 'root' })
export class CoreContentLinksLaunchProvider {
  private readonly contentLinks = inject(CoreContentLinksHelperProvider);
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  async open(url: string): Promise<void> {
    const accounts = await this.contentLinks.getAccountsFor(url);

    if (!accounts.length) {
      throw new CoreError(this.translate.instant('core.contentlinks.errornoaccount', { $a: url }));
    }
    const site = this.sites.getCurrentSite();
    if (site && !site.isLoggedOut()) {
      await this.contentLinks.openReceived(url);
    } else if (accounts.length === 1) {
      await this.loginHelper.redirect('', {}, accounts[0].id, url);
    } else {
      await this.navigator.getRoot().push('CoreContentLinksChooseSitePage', { url });
    }
  }
}
