import { NgModule, inject } from '@angular/core';

import { CoreBlockDelegate } from '@core/block/providers/delegate';

@NgModule()
export class AddonBlockActivityModulesModule {
  constructor() {
    inject(CoreBlockDelegate).registerHandler({
      name: 'AddonBlockActivityModules',
      blockName: 'activity_modules',
      getDisplayData: async () => ({
        title: 'addon.block_activitymodules.pluginname',
        class: 'addon-block-activitymodules',
        component: (await import('./component/activitymodules')).AddonBlockActivityModulesComponent,
      }),
    });
  }
}
