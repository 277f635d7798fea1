import { Injector, NgModule, inject } from '@angular/core';
import { Platform } from '@ionic/angular/platform';

import { WebDatabases } from '@platform/database/web-databases';
import { CoreDraftsProvider } from '@providers/drafts';
import { CoreFeaturesProvider, lazyService } from '@providers/features';
import { CoreFileProvider } from '@providers/file';
import { CoreInitDelegate } from '@providers/init';
import { CoreEndedLoginsProvider } from '@providers/ended-logins';
import { CoreLocalNotificationsProvider } from '@providers/local-notifications';
import { CoreOfflineFeatures } from '@providers/offline/features';
import { CorePackagesProvider } from '@providers/packages/packages';
import { CoreSitesProvider } from '@providers/sites';
import { CoreUpdatesProvider } from '@providers/updates';

import { FEATURES } from './features';

/** Starts the application. */
@NgModule({ providers: FEATURES.flatMap(({ providers = [] }) => providers) })
export class AppModule {
  constructor() {
    // What they register takes part in the start-up.
    inject(CoreFeaturesProvider).add(FEATURES);
    inject(CoreOfflineFeatures);
    const init = inject(CoreInitDelegate);
    const injector = inject(Injector);
    const platform = inject(Platform);
    const sites = inject(CoreSitesProvider);
    const databases = inject(WebDatabases);
    const drafts = inject(CoreDraftsProvider);
    const file = inject(CoreFileProvider);
    const getFilepool = lazyService(() => import('@providers/filepool').then((m) => m.CoreFilepoolProvider));
    const priority = CoreInitDelegate.MAX_RECOMMENDED_PRIORITY;

    init.registerProcess({
      name: 'CorePlatformReady',
      priority: priority + 400,
      blocking: true,
      load: () => platform.ready(),
    });
    init.registerProcess(inject(CoreUpdatesProvider));
    init.registerProcess({
      name: 'CoreRestoreSession',
      priority: priority + 200,
      blocking: false,
      load: () => sites.restoreSession(),
    });
    init.registerProcess({
      name: 'CoreClearTmpFolder',
      priority: priority + 150,
      blocking: false,
      load: async () => {
        // A page that was here before has given up its data by then, and isn't taken for another tab.
        await sites.getSitesIds();
        if (!(await databases.hasOtherTab())) {
          await drafts.saveChosenFiles();
          await file.clearTmpFolder();
        }
      },
    });

    void init.executeInitProcesses();
    // It has to hear of taps and of deleted accounts, also while no feature asks for it.
    void init.ready().then(() => injector.get(CoreLocalNotificationsProvider));
    // The first screen has the processor and the connection for itself.
    void init.firstScreen().then(() => {
      void getFilepool().then((filepool) => filepool.resumeDownloads());
      void injector.get(CoreEndedLoginsProvider).send();
      void injector.get(CorePackagesProvider).start();
    });
  }
}
