import type { CoreFeature } from '@providers/features';

export const AddonBlockSiteMainMenuModule: CoreFeature = {
  handlers: {
    CoreBlockDelegate: {
      name: 'AddonBlockSiteMainMenu',
      blockName: 'site_main_menu',
      getDisplayData: async () => ({
        title: 'addon.block_sitemainmenu.pluginname',
        class: 'addon-block-sitemainmenu',
        component: (await import('./component/sitemainmenu')).AddonBlockSiteMainMenuComponent,
      }),
    },
  },
};
