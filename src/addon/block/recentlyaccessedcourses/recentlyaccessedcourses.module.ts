/*
 * Registers the block type `recentlyaccessedcourses` with the block delegate, giving its title,
 * its class and a component that is imported on demand.
 */
import type { CoreFeature } from '@providers/features';

export const AddonBlockRecentlyAccessedCoursesModule: CoreFeature = {
  handlers: {
    CoreBlockDelegate: {
      name: 'AddonBlockRecentlyAccessedCourses',
      blockName: 'recentlyaccessedcourses',
      getDisplayData: async () => ({
        title: 'addon.block_recentlyaccessedcourses.pluginname',
        class: 'addon-block-recentlyaccessedcourses',
        component: (await import('./component/recentlyaccessedcourses')).AddonBlockRecentlyAccessedCoursesComponent,
      }),
    },
  },
};
