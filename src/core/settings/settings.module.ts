import type { CoreFeature } from '@providers/features';

/** The settings of the application, and the list in which features offer their own. */
export const CoreSettingsModule: CoreFeature = {
  pages: {
    CoreSettingsListPage: () => import('./pages/list/list').then((m) => m.CoreSettingsListPage),
    CoreSettingsGeneralPage: () => import('./pages/general/general').then((m) => m.CoreSettingsGeneralPage),
  },
};
