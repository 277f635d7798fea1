import { NgModule, inject } from '@angular/core';

import { CoreBlockDelegate } from '@core/block/providers/delegate';

@NgModule()
export class AddonBlockMyOverviewModule {
  constructor() {
    inject(CoreBlockDelegate).registerHandler({
      name: 'AddonBlockMyOverview',
      blockName: 'myoverview',
      getDisplayData: async () => ({
        title: 'addon.block_myoverview.pluginname',
        class: 'addon-block-myoverview',
        component: (await import('./component/myoverview')).AddonBlockMyOverviewComponent,
      }),
    });
  }
}
