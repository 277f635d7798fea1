import { NgModule, inject } from '@angular/core';

import { CoreBlockDelegate } from '@core/block/providers/delegate';

@NgModule()
export class AddonBlockStarredCoursesModule {
  constructor() {
    inject(CoreBlockDelegate).registerHandler({
      name: 'AddonBlockStarredCourses',
      blockName: 'starredcourses',
      getDisplayData: async () => ({
        title: 'addon.block_starredcourses.pluginname',
        class: 'addon-block-starredcourses',
        component: (await import('./component/starredcourses')).AddonBlockStarredCoursesComponent,
      }),
    });
  }
}
