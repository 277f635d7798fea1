import { NgModule, inject } from '@angular/core';

import { CoreCompileProvider } from '@core/compile/providers/compile';
import { CoreCourseOptionsDelegate } from '@core/course/providers/options-delegate';
import { CorePagesProvider } from '@providers/nav/pages';
import { CoreSitesProvider } from '@providers/sites';

import { CoreUserParticipantsCourseOptionHandler } from './providers/course-option-handler';
import { USERS_TABLE } from './providers/user';

@NgModule()
export class CoreUserModule {
  constructor() {
    inject(CorePagesProvider).register({
      CoreUserAboutPage: () => import('./pages/about/about').then((m) => m.CoreUserAboutPage),
      CoreUserParticipantsPage: () =>
        import('./pages/participants/participants').then((m) => m.CoreUserParticipantsPage),
      CoreUserProfilePage: () => import('./pages/profile/profile').then((m) => m.CoreUserProfilePage),
    });
    inject(CoreCourseOptionsDelegate).registerHandler(new CoreUserParticipantsCourseOptionHandler());
    inject(CoreSitesProvider).registerSiteTableSchemas([USERS_TABLE]);
    inject(CoreCompileProvider).offer(['core-user-avatar', 'core-user-profile-field'], () =>
      import('./components/components.module').then((m) => ({ parts: m.CoreUserComponentsModule })),
    );
  }
}
