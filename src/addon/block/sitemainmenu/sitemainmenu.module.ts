import { NgModule, inject } from '@angular/core';

import { CoreBlockDelegate } from '@core/block/providers/delegate';

@NgModule()
export class AddonBlockSiteMainMenuModule {
  constructor() {
    inject(CoreBlockDelegate).registerHandler({
      name: 'AddonBlockSiteMainMenu',
      blockName: 'site_main_menu',
      getDisplayData: async () => ({
        title: 'addon.block_sitemainmenu.pluginname',
        class: 'addon-block-sitemainmenu',
        component: (await import('./component/sitemainmenu')).AddonBlockSiteMainMenuComponent,
      }),
    });
  }
}
