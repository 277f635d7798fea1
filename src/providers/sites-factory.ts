import { Injectable, inject } from '@angular/core';

import { CoreSite, type CoreSiteServices, type CoreSiteValues } from '@classes/site';

import { CoreAppProvider } from './app';
import { CoreDbProvider } from './db';
import { CoreEventsProvider } from './events';
import { CoreFileProvider } from './file';
import { CoreSiteBrowser } from './site-browser';
import { CoreSiteClocks } from './site-clocks';
import { CoreWSProvider } from './ws';

/** Makes the objects that stand for site accounts. */
@Injectable({ providedIn: 'root' })
export class CoreSitesFactoryProvider {
  private readonly services: CoreSiteServices = {
    app: inject(CoreAppProvider),
    db: inject(CoreDbProvider),
    events: inject(CoreEventsProvider),
    file: inject(CoreFileProvider),
    ws: inject(CoreWSProvider),
    browser: inject(CoreSiteBrowser),
    clocks: inject(CoreSiteClocks),
    eventNames: CoreEventsProvider,
  };

  makeSite(values: CoreSiteValues): CoreSite {
    return new CoreSite(this.services, values);
  }
}
