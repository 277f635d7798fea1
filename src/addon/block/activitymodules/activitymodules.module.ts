/*
 * Registers the block type `activity_modules` with the block delegate; its component is imported
 * only when the display data is asked for.
 */
import type { CoreFeature } from '@providers/features';

export const AddonBlockActivityModulesModule: CoreFeature = {
  handlers: {
    CoreBlockDelegate: {
      name: 'AddonBlockActivityModules',
      blockName: 'activity_modules',
      getDisplayData: async () => ({
        title: 'addon.block_activitymodules.pluginname',
        class: 'addon-block-activitymodules',
        component: (await import('./component/activitymodules')).AddonBlockActivityModulesComponent,
      }),
    },
  },
};
