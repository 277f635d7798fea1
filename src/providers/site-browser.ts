import { Injectable, inject } from '@angular/core';
import { InAppBrowser, type InAppBrowserObject } from '@awesome-cordova-plugins/in-app-browser/ngx';

import { openExternally } from '@platform/external';

/** Shows pages of the site's own, inside the application or in the system's browser. */
@Injectable({ providedIn: 'root' })
export class CoreSiteBrowser {
  private readonly inAppBrowser = inject(InAppBrowser);

  /** The window offers the streams of `on('loadstart')`, `on('loadstop')` and `on('exit')`, and `close()`. */
  openInApp(url: string): InAppBrowserObject {
    return this.inAppBrowser.create(url, '_blank', { location: 'yes', clearsessioncache: 'no' });
  }

  async openInSystem(url: Promise<string>): Promise<void> {
    openExternally(await url);
  }
}
