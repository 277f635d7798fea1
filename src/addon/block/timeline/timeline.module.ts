import { NgModule, inject } from '@angular/core';

import { CoreBlockDelegate } from '@core/block/providers/delegate';
import { CoreSitesProvider } from '@providers/sites';

@NgModule()
export class AddonBlockTimelineModule {
  constructor() {
    const sites = inject(CoreSitesProvider);

    inject(CoreBlockDelegate).registerHandler({
      name: 'AddonBlockTimeline',
      blockName: 'timeline',
      isEnabled: () => !!sites.getCurrentSite()?.wsAvailable('core_calendar_get_action_events'),
      getDisplayData: async () => ({
        title: 'addon.block_timeline.pluginname',
        class: 'addon-block-timeline',
        component: (await import('./component/timeline')).AddonBlockTimelineComponent,
      }),
    });
  }
}
