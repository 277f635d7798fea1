/*
 * Adds the files page to the app, with a main menu entry and a provider that syncs offline work.
 */
import type { CoreFeature } from '@providers/features';

/** The user's private files, and those that the site has for everybody. */
export const AddonFilesModule: CoreFeature = {
  pages: {
    AddonFilesListPage: () => import('./pages/list/list').then((m) => m.AddonFilesListPage),
  },
  offline: {
    AddonFiles: () => import('./providers/sync').then((m) => m.AddonFilesSyncProvider),
  },
  handlers: {
    CoreMainMenuDelegate: {
      name: 'AddonFiles',
      priority: 200,
      // Just an empty list of areas hides the entry; a site that reports no list at all keeps it.
      isEnabled: (site) => site.wsAvailable('core_files_get_files') && site.getInfo()?.fileareas?.length !== 0,
      getDisplayData: () => ({ title: 'addon.files.files', icon: 'folder', page: 'AddonFilesListPage' }),
    },
  },
};
