/*
 * Registers the pages for shared files and sets up two jobs at the start: taking in files once the
 * first screen is there, and removing an account's files when the account is deleted. Pages and
 * providers come through dynamic imports.
 */
import { inject } from '@angular/core';

import { CoreEventsProvider } from '@providers/events';
import { type CoreFeature, lazyService } from '@providers/features';
import { CoreInitDelegate } from '@providers/init';

/** Files that other programs share into the application. */
export const CoreSharedFilesModule: CoreFeature = {
  pages: {
    CoreSharedFilesListPage: () => import('./pages/list/list').then((m) => m.CoreSharedFilesListPage),
    CoreSharedFilesChooseSitePage: () =>
      import('./pages/choose-site/choose-site').then((m) => m.CoreSharedFilesChooseSitePage),
  },
  start: () => {
    const intake = lazyService(() => import('./providers/intake').then((m) => m.CoreSharedFilesIntake));
    const files = lazyService(() => import('./providers/sharedfiles').then((m) => m.CoreSharedFilesProvider));
    // Injected while start runs, as inject() fails in the later callbacks.
    void inject(CoreInitDelegate)
      .firstScreen()
      .then(async () => (await intake()).watch());
    inject(CoreEventsProvider).on(
      CoreEventsProvider.SITE_DELETED,
      async ({ siteId }) => void (await files()).removeSite(siteId),
    );
  },
};
