import { NgModule, inject } from '@angular/core';

import { CoreBlockDelegate } from '@core/block/providers/delegate';

@NgModule()
export class AddonBlockTimelineModule {
  constructor() {
    inject(CoreBlockDelegate).registerHandler({
      name: 'AddonBlockTimeline',
      blockName: 'timeline',
      getDisplayData: async () => ({
        title: 'addon.block_timeline.pluginname',
        class: 'addon-block-timeline',
        component: (await import('./component/timeline')).AddonBlockTimelineComponent,
      }),
    });
  }
}
