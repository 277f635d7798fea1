import { importProvidersFrom, inject, provideAppInitializer, provideZoneChangeDetection } from '@angular/core';
import { bootstrapApplication } from '@angular/platform-browser';
import { initialize, setAssetPath } from '@ionic/core/components';

import { TarnelMobileApp } from '@app/app.component';
import { AppModule } from '@app/app.module';
import { ICONS_FOLDER } from '@components/icon/drawings';
import { collectLaunches } from '@platform/launches';
import { loadPlugins } from '@platform/plugins';
import { showStartFailure } from '@platform/start-failure';
import { CoreAppearanceProvider } from '@providers/appearance';
import { CoreLangProvider } from '@providers/lang';

collectLaunches();
// One look everywhere: the theme decides it, not the platform. The back button belongs to `CoreHistoryProvider`.
initialize({ mode: 'md', hardwareBackButton: false, _zoneGate: (run: () => unknown) => run() } as never);
// Its sheets draw icons by name.
setAssetPath(new URL(ICONS_FOLDER, document.baseURI).href);

/** Tests and measurements reach the running application by it. */
export const application = loadPlugins().then(() =>
  bootstrapApplication(TarnelMobileApp, {
    providers: [
      provideZoneChangeDetection({ eventCoalescing: true, runCoalescing: true }),
      provideAppInitializer(() => inject(CoreLangProvider).start()),
      provideAppInitializer(() => inject(CoreAppearanceProvider).start()),
      importProvidersFrom(AppModule),
    ],
  }),
);
application.catch((error) => {
  console.error(error);
  showStartFailure();
});
