import type { CoreFeature } from '@providers/features';

export const AddonBlockRecentlyAccessedItemsModule: CoreFeature = {
  handlers: {
    CoreBlockDelegate: {
      name: 'AddonBlockRecentlyAccessedItems',
      blockName: 'recentlyaccesseditems',
      isEnabled: (site) => site.wsAvailable('core_course_get_recent_items'),
      getDisplayData: async () => ({
        title: 'addon.block_recentlyaccesseditems.pluginname',
        class: 'addon-block-recentlyaccesseditems',
        component: (await import('./component/recentlyaccesseditems')).AddonBlockRecentlyAccessedItemsComponent,
      }),
    },
  },
};
