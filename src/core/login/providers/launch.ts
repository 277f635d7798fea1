import { Injectable, inject } from '@angular/core';
import { InAppBrowser } from '@awesome-cordova-plugins/in-app-browser/ngx';
import { Platform } from '@ionic/angular/platform';
import { merge } from 'rxjs';

import { hashText } from '@classes/hash';
import type { CorePageName } from '@classes/pages';
import { CoreConfigConstants } from '@configconstants';
import { desktopShell, isDevice } from '@platform/environment';
import { openExternally, openWindow } from '@platform/external';
import { CoreAppProvider } from '@providers/app';
import { CoreConfigProvider } from '@providers/config';
import { CoreCustomURLSchemesProvider } from '@providers/custom-url-schemes';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';

/** Where the user goes on after the login. */
export interface CoreLaunchTarget {
  /** The account that the rest is meant for. Whoever signs in as somebody else begins at the initial page. */
  siteId?: string;
  pageName?: CorePageName;
  pageParams?: object;
  /** An address of the site to open there. */
  urlToOpen?: string;
}

/** A login on a page of the site that is awaited back. */
export interface CorePendingLaunch extends CoreLaunchTarget {
  siteUrl: string;
  /** Comes back with the login, and tells which one it is. */
  passport: string;
  /** Never comes back: only who started the login can redeem what comes back. */
  proof: string;
  time: number;
}

const SETTING = 'login_launches';
/** The link in a registration e-mail may be opened much later. */
const LIFETIME_MS = 86400000;
const MOST_LAUNCHES = 10;
/** After a return to the application without a login, the user has given it up. */
const RETURN_PATIENCE_MS = 2000;
/** Where the device takes longer to store a login, the user needn't look at an empty window any more. */
const STORE_PATIENCE_MS = 10000;

/** Starts logins that happen on a page of the site. */
@Injectable({ providedIn: 'root' })
export class CoreLoginLaunchProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly config = inject(CoreConfigProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly inAppBrowser = inject(InAppBrowser);
  private readonly platform = inject(Platform);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly urlSchemes = inject(CoreCustomURLSchemesProvider);

  /** They outlive the application, which the system may end while the browser is open. */
  private readonly stored = this.restore();
  private launches: CorePendingLaunch[] = [];
  private closeWindow?: () => void;

  /**
   * The address at which a login begins.
   *
   * @param provider Address of the identity provider with which the user signs in.
   */
  async prepare(
    siteUrl: string,
    service: string,
    launchUrl?: string,
    target: CoreLaunchTarget = {},
    provider?: string,
  ): Promise<string> {
    const launch = { ...target, siteUrl, passport: crypto.randomUUID(), proof: crypto.randomUUID(), time: Date.now() };
    const named = /^https?:\/\//i.test(launchUrl ?? '') && URL.canParse(launchUrl!) ? launchUrl! : undefined;
    const address = new URL(named ?? this.textUtils.concatenatePaths(siteUrl, 'app/launch.php'));
    address.searchParams.set('service', service);
    address.searchParams.set('passport', launch.passport);
    // Others may read the address, in the history of the browser or the records of a server.
    address.searchParams.set('proofhash', await hashText(launch.proof));
    address.searchParams.set('returnurl', this.getReturnUrl());
    if (provider) {
      address.searchParams.set('provider', provider);
    }

    this.launches = [...this.launches, launch].slice(-MOST_LAUNCHES);
    // The application may end as soon as the address is open.
    await Promise.race([this.store(), new Promise((resolve) => setTimeout(resolve, STORE_PATIENCE_MS))]);

    return address.href;
  }

  /**
   * @param address Not awaited before: the browser only lets a tap open a window.
   * @param embedded The site wants the login in a window of the application.
   */
  open(address: Promise<string>, embedded = false): void {
    this.app.startSSOAuthentication();

    if (desktopShell() || (isDevice() && embedded)) {
      void address.then((url) => this.openInApp(url));
    } else if (isDevice()) {
      void openExternally(address);
      const resumed = this.platform.resume.subscribe(() => {
        resumed.unsubscribe();
        setTimeout(() => this.app.finishSSOAuthentication(), RETURN_PATIENCE_MS);
      });
    } else {
      const { isBlocked, closed, close } = openWindow(address);
      this.closeWindow = close;
      closed.subscribe(() => this.app.finishSSOAuthentication());
      if (isBlocked) {
        this.domUtils.showErrorModal('core.login.windowblocked', true);
      }
    }
  }

  /** The launch that a passport belongs to, once. */
  async take(passport: string): Promise<CorePendingLaunch | undefined> {
    await this.stored;
    const launch = this.launches.find((candidate) => candidate.passport === passport);

    if (launch) {
      this.launches = this.launches.filter((other) => other !== launch);
      this.app.finishSSOAuthentication();
      this.closeWindow?.();
      this.closeWindow = undefined;
      void this.store();
    }

    return launch && launch.time > Date.now() - LIFETIME_MS ? launch : undefined;
  }

  /** Nothing registers a scheme for a plain browser: there a small page of the application's own hands the login over. */
  private getReturnUrl(): string {
    return isDevice() || desktopShell()
      ? `${CoreConfigConstants.customurlscheme}://login`
      : new URL('assets/return.html', document.baseURI).href;
  }

  /** The window keeps addresses of the scheme to itself, so it is watched for them. A phone's has an event for that. */
  private openInApp(address: string): void {
    const browser = this.inAppBrowser.create(address, '_blank', { location: 'yes', clearsessioncache: 'yes' });

    merge(browser.on('loadstart'), browser.on('customscheme')).subscribe(({ url }) => {
      if (url.startsWith(`${CoreConfigConstants.customurlscheme}://`)) {
        browser.close();
        void this.urlSchemes.handleLaunchUrl(url);
      }
    });
    browser.on('exit').subscribe(() => this.app.finishSSOAuthentication());
  }

  private async restore(): Promise<void> {
    try {
      const stored = await this.config.getSecret<CorePendingLaunch[]>(SETTING, []);
      this.launches = [...stored, ...this.launches];
    } catch {
      // Logins that were under way have to be started again.
    }
  }

  private async store(): Promise<void> {
    await this.stored;
    const recent = this.launches.filter(({ time }) => time > Date.now() - LIFETIME_MS);
    await this.config.setSecret(SETTING, recent).catch(() => undefined);
  }
}
