import { NgModule, inject } from '@angular/core';

import { CorePagesProvider } from '@providers/nav/pages';

/** The settings of the application, and the list in which features offer their own. */
@NgModule()
export class CoreSettingsModule {
  constructor() {
    inject(CorePagesProvider).register({
      CoreSettingsListPage: () => import('./pages/list/list').then((m) => m.CoreSettingsListPage),
      CoreSettingsGeneralPage: () => import('./pages/general/general').then((m) => m.CoreSettingsGeneralPage),
    });
  }
}
