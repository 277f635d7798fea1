import { NgModule, inject } from '@angular/core';

import { CoreCompileProvider } from '@core/compile/providers/compile';
import { CoreSitesProvider } from '@providers/sites';

import { USERS_TABLE } from './providers/user';

@NgModule()
export class CoreUserModule {
  constructor() {
    inject(CoreSitesProvider).registerSiteTableSchemas([USERS_TABLE]);
    inject(CoreCompileProvider).offer(['core-user-avatar', 'core-user-profile-field'], () =>
      import('./components/components.module').then((m) => ({ parts: m.CoreUserComponentsModule })),
    );
  }
}
