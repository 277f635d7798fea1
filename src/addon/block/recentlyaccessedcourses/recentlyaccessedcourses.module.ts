import { NgModule, inject } from '@angular/core';

import { CoreBlockDelegate } from '@core/block/providers/delegate';

@NgModule()
export class AddonBlockRecentlyAccessedCoursesModule {
  constructor() {
    inject(CoreBlockDelegate).registerHandler({
      name: 'AddonBlockRecentlyAccessedCourses',
      blockName: 'recentlyaccessedcourses',
      getDisplayData: async () => ({
        title: 'addon.block_recentlyaccessedcourses.pluginname',
        class: 'addon-block-recentlyaccessedcourses',
        component: (await import('./component/recentlyaccessedcourses')).AddonBlockRecentlyAccessedCoursesComponent,
      }),
    });
  }
}
