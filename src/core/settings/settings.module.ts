/*
 * Registers the settings pages by name, each behind a dynamic import, so that a page's code is
 * loaded when its function is called and not together with this module; the function then resolves
 * to the component class.
 */
import type { CoreFeature } from '@providers/features';

/** The settings of the application, and the list in which features offer their own. */
export const CoreSettingsModule: CoreFeature = {
  pages: {
    CoreSettingsListPage: () => import('./pages/list/list').then((m) => m.CoreSettingsListPage),
    CoreSettingsAboutPage: () => import('./pages/about/about').then((m) => m.CoreSettingsAboutPage),
    CoreSettingsGeneralPage: () => import('./pages/general/general').then((m) => m.CoreSettingsGeneralPage),
    CoreSettingsSpaceUsagePage: () =>
      import('./pages/space-usage/space-usage').then((m) => m.CoreSettingsSpaceUsagePage),
    CoreSettingsSynchronizationPage: () =>
      import('./pages/synchronization/synchronization').then((m) => m.CoreSettingsSynchronizationPage),
  },
};
