import { NgModule, inject } from '@angular/core';

import { CoreBlockDelegate } from '@core/block/providers/delegate';

@NgModule()
export class AddonBlockRecentlyAccessedItemsModule {
  constructor() {
    inject(CoreBlockDelegate).registerHandler({
      name: 'AddonBlockRecentlyAccessedItems',
      blockName: 'recentlyaccesseditems',
      getDisplayData: async () => ({
        title: 'addon.block_recentlyaccesseditems.pluginname',
        class: 'addon-block-recentlyaccesseditems',
        component: (await import('./component/recentlyaccesseditems')).AddonBlockRecentlyAccessedItemsComponent,
      }),
    });
  }
}
