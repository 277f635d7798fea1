/*
 * Registers the block type `myoverview` with the block delegate; the component is loaded only when
 * its display data is asked for.
 */
import type { CoreFeature } from '@providers/features';

export const AddonBlockMyOverviewModule: CoreFeature = {
  handlers: {
    CoreBlockDelegate: {
      name: 'AddonBlockMyOverview',
      blockName: 'myoverview',
      getDisplayData: async () => ({
        title: 'addon.block_myoverview.pluginname',
        class: 'addon-block-myoverview',
        component: (await import('./component/myoverview')).AddonBlockMyOverviewComponent,
      }),
    },
  },
};
