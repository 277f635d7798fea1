import { Injectable, NgZone, inject } from '@angular/core';
import { InAppBrowser, type InAppBrowserEvent } from '@awesome-cordova-plugins/in-app-browser/ngx';
import { EMPTY, type Observable, map } from 'rxjs';

import { desktopShell, isDevice } from '@platform/environment';
import { openExternally, openWindow } from '@platform/external';
import { intoZone } from '@platform/zone';

/** A window that shows a page of a site. A plain browser only tells when it was closed. */
export interface CoreSiteWindow {
  on(event: 'loadstart' | 'loadstop' | 'exit'): Observable<Pick<InAppBrowserEvent, 'url'>>;
  close(): void;
}

/** Shows pages of the site's own, inside the application or in the system's browser. */
@Injectable({ providedIn: 'root' })
export class CoreSiteBrowser {
  private readonly inAppBrowser = inject(InAppBrowser);
  private readonly zone = inject(NgZone);

  /**
   * Opens a page in a window of the application. Call this directly from a tap, without waiting for anything, because a
   * browser only lets a tap open a window.
   */
  async openInApp(url: string | Promise<string>): Promise<CoreSiteWindow> {
    if (isDevice() || desktopShell()) {
      const browser = this.inAppBrowser.create(await url, '_blank', { location: 'yes', clearsessioncache: 'no' });

      return { close: () => browser.close(), on: (event) => browser.on(event).pipe(intoZone(this.zone)) };
    }
    const { close, closed } = openWindow(url);

    return { close, on: (event) => (event === 'exit' ? closed.pipe(map(() => ({ url: '' }))) : EMPTY) };
  }

  openInSystem(url: string | Promise<string>): Promise<void> {
    return openExternally(url);
  }
}
