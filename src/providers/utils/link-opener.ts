import { Injectable, inject } from '@angular/core';

import { decodePath } from '@platform/files/addresses';

import { CoreContentLinksHelperProvider } from '../content-links/helper';
import type { CoreNavController } from '../nav/nav-controller';
import { CoreSiteBrowser } from '../site-browser';
import { CoreSiteFileOpener } from '../site-file-opener';
import type { CoreMediaOwner } from '../site-media';
import { CoreSitesProvider } from '../sites';
import { CoreTranslateProvider } from '../translate';
import { CoreDomUtilsProvider } from './dom';
import { CoreUrlUtilsProvider } from './url';
import { CoreUtilsProvider } from './utils';

export interface CoreLinkOptions extends CoreMediaOwner {
  /** Features may open the address inside the application. */
  capture?: boolean;
  /** Opens the address in a browser within the application. */
  inApp?: boolean;
  /** "no": the address opens without signing the user in; otherwise addresses of the current site sign them in. */
  autoLogin?: string | null;
  /** The stack for pages of the application. */
  nav?: CoreNavController | null;
}

/** Addresses that every system can open: calls, messages and places. */
const EVERYDAY = /^(tel|callto|mailto|sms|geo|maps):/i;
/** Addresses that are never opened, because they would run something, or open a file or a network share. */
const NEVER = /^(\w*script|data|blob|filesystem|file|smb|cifs|afp|nfs|davs?|webdavs?|search(-ms)?|unsafe):/i;

/** Opens the addresses of links, wherever they stand. */
@Injectable({ providedIn: 'root' })
export class CoreLinkOpener {
  private readonly browser = inject(CoreSiteBrowser);
  private readonly contentLinks = inject(CoreContentLinksHelperProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly files = inject(CoreSiteFileOpener);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly urlUtils = inject(CoreUrlUtilsProvider);
  private readonly utils = inject(CoreUtilsProvider);

  async open(address: string, { capture, inApp, autoLogin, nav, ...owner }: CoreLinkOptions = {}): Promise<void> {
    const site = this.sites.getCurrentSite();
    const url = absolute(address, site?.getURL());

    if (!url || NEVER.test(url)) {
      return;
    }
    if (!/^https?:/i.test(url)) {
      return this.openInOtherApp(url);
    }
    if (capture && (await this.contentLinks.handleLink(url, undefined, nav ?? undefined))) {
      return;
    }
    if (capture && this.urlUtils.isPluginFileUrl(url) && site?.containsUrl(url)) {
      return this.files.open({ fileurl: url, filename: fileName(url) }, owner);
    }

    const signIn = autoLogin !== 'no' && site?.containsUrl(url) ? site : undefined;
    if (inApp) {
      await (signIn ? signIn.openInAppWithAutoLogin(url) : this.browser.openInApp(url));
    } else {
      await (signIn ? signIn.openInBrowserWithAutoLogin(url) : this.utils.openInBrowser(url));
    }
  }

  private async openInOtherApp(url: string): Promise<void> {
    if (!EVERYDAY.test(url)) {
      const [scheme] = url.split(':');
      await this.domUtils.showConfirm(this.translate.instant('core.openotherapp', { $a: scheme }));
    }
    this.utils.openInBrowser(url);
  }
}

function fileName(url: string): string {
  return decodePath(new URL(url).pathname.split('/').pop()!);
}

/** Makes an address absolute. Texts of a site may leave out the site's address. */
function absolute(address: string, base?: string): string | undefined {
  try {
    const complete = address.trim().replace(/^(?=www\.)/i, 'https://');

    return new URL(complete, base && `${base}/`).href;
  } catch {
    return undefined;
  }
}
