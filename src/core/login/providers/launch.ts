import { Injectable, inject } from '@angular/core';

import { CoreConfigConstants } from '@configconstants';
import { openExternally } from '@platform/external';
import { CoreAppProvider } from '@providers/app';
import { CoreTextUtilsProvider } from '@providers/utils/text';

/** A login that has been started in the browser and is awaited back. */
export interface CorePendingLaunch {
  siteUrl: string;
  /** Comes back with the login, which proves that it is the one that was started here. */
  passport: string;
}

/** Starts logins that happen on a page of the site. */
@Injectable({ providedIn: 'root' })
export class CoreLoginLaunchProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly prepared = new Map<string, CorePendingLaunch>();
  private pending?: CorePendingLaunch;

  prepare(siteUrl: string, service: string, launchUrl?: string): string {
    const passport = crypto.randomUUID();
    const address = new URL(launchUrl || this.textUtils.concatenatePaths(siteUrl, 'app/launch'));
    address.searchParams.set('service', service);
    address.searchParams.set('passport', passport);
    address.searchParams.set('urlscheme', CoreConfigConstants.customurlscheme);
    this.prepared.set(passport, { siteUrl, passport });

    return address.href;
  }

  open(_siteUrl: string, address: string): void {
    this.pending = this.prepared.get(new URL(address).searchParams.get('passport') ?? '');
    this.app.startSSOAuthentication();
    openExternally(address);
  }

  /** The launch that a passport belongs to, once. */
  take(passport: string): CorePendingLaunch | undefined {
    const launch = this.pending?.passport === passport ? this.pending : undefined;
    if (launch) {
      this.pending = undefined;
      this.prepared.clear();
      this.app.finishSSOAuthentication();
    }

    return launch;
  }
}
