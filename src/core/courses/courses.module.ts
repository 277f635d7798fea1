import { NgModule, inject } from '@angular/core';

import { CoreMainMenuDelegate } from '@core/mainmenu/providers/delegate';
import { CorePagesProvider } from '@providers/nav/pages';

import { CoreCoursesMainMenuHandler } from './providers/mainmenu-handler';

@NgModule()
export class CoreCoursesModule {
  constructor() {
    inject(CorePagesProvider).register({
      CoreCoursesDashboardPage: () => import('./pages/dashboard/dashboard').then((m) => m.CoreCoursesDashboardPage),
    });
    inject(CoreMainMenuDelegate).registerHandler(new CoreCoursesMainMenuHandler());
  }
}
