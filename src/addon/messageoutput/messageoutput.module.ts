/*
 * Registers the devices page and its entry among the message outputs, and lets site plugins add
 * outputs of their own. Page and plugin handler are imported inside functions, so their code is
 * loaded only when it is asked for.
 */
import type { CoreFeature } from '@providers/features';

/** The outputs through which notifications reach the user, as far as they have settings of their own. */
export const AddonMessageOutputModule: CoreFeature = {
  pages: {
    AddonMessageOutputAirnotifierDevicesPage: () =>
      import('./pages/devices/devices').then((m) => m.AddonMessageOutputAirnotifierDevicesPage),
  },
  handlers: {
    AddonMessageOutputDelegate: {
      name: 'AddonMessageOutputAirnotifier',
      processorName: 'airnotifier',
      // The page lists devices through this function, so a site without it does not get the entry.
      isEnabled: (site) => site.wsAvailable('core_user_get_devices'),
      getDisplayData: () => ({
        label: 'addon.messageoutput_airnotifier.processorsettingsdesc',
        icon: 'phone-portrait',
        priority: 600,
        page: 'AddonMessageOutputAirnotifierDevicesPage',
      }),
    },
    CoreSitePluginsHelperProvider: {
      name: 'AddonMessageOutputDelegate',
      needsDisplayData: true,
      load: async () => (await import('./site-plugins/handler')).registerMessageOutputHandler,
    },
  },
};
