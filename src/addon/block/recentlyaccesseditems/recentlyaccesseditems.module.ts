import { NgModule, inject } from '@angular/core';

import { CoreBlockDelegate } from '@core/block/providers/delegate';
import { CoreSitesProvider } from '@providers/sites';

@NgModule()
export class AddonBlockRecentlyAccessedItemsModule {
  constructor() {
    const sites = inject(CoreSitesProvider);

    inject(CoreBlockDelegate).registerHandler({
      name: 'AddonBlockRecentlyAccessedItems',
      blockName: 'recentlyaccesseditems',
      isEnabled: () => !!sites.getCurrentSite()?.wsAvailable('core_course_get_recent_items'),
      getDisplayData: async () => ({
        title: 'addon.block_recentlyaccesseditems.pluginname',
        class: 'addon-block-recentlyaccesseditems',
        component: (await import('./component/recentlyaccesseditems')).AddonBlockRecentlyAccessedItemsComponent,
      }),
    });
  }
}
