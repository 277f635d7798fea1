import { inject } from '@angular/core';

import { CoreEventsProvider } from '@providers/events';
import { type CoreFeature, lazyService } from '@providers/features';
import { CoreSiteHandlersProvider } from '@providers/site-handlers';
import { CoreSitesProvider } from '@providers/sites';

import { SITE_PLUGINS_TABLE, type SitePluginsRow } from './classes/table';

const kinds = () => import('./classes/kinds');

/** What sites add to the application themselves. */
export const CoreSitePluginsModule: CoreFeature = {
  pages: {
    CoreSitePluginsPluginPage: () => import('./pages/plugin/plugin').then((m) => m.CoreSitePluginsPluginPage),
  },
  handlers: {
    CoreCompileProvider: {
      names: [
        'core-site-plugins-call-ws',
        'core-site-plugins-call-ws-new-content',
        'core-site-plugins-call-ws-on-load',
        'core-site-plugins-new-content',
      ],
      load: () => import('./directives/directives.module').then((m) => ({ parts: m.CoreSitePluginsDirectivesModule })),
    },
    CoreSitePluginsHelperProvider: [
      { name: 'CoreMainMenuDelegate', load: () => kinds().then((m) => m.registerMainMenuHandler) },
      { name: 'CoreSettingsDelegate', load: () => kinds().then((m) => m.registerSettingsHandler) },
    ],
  },
  start: () => {
    const sites = inject(CoreSitesProvider);
    const helper = lazyService(() => import('./providers/helper').then((m) => m.CoreSitePluginsHelperProvider));
    sites.registerSiteTableSchemas([SITE_PLUGINS_TABLE]);

    // Most sites have none, and their users wait for nothing more than this look.
    inject(CoreSiteHandlersProvider).useSource(async (siteId) => {
      const [row] = await (await sites.getSiteDb(siteId)).getRecords<SitePluginsRow>(SITE_PLUGINS_TABLE.name);
      if (row) {
        await (await helper()).restore(siteId, row.data);
      }
    });
    inject(CoreEventsProvider).on(CoreEventsProvider.LOGIN, ({ siteId }) =>
      // The first screen has the connection for itself.
      setTimeout(() => void helper().then((loaded) => loaded.update(siteId)), 500),
    );
  },
};
