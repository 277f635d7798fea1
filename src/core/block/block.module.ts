import { NgModule, inject } from '@angular/core';

import { CoreCoursesDashboardProvider } from '@core/courses/providers/dashboard';

@NgModule()
export class CoreBlockModule {
  constructor() {
    inject(CoreCoursesDashboardProvider).registerBlockHost({
      component: () => import('./components/block/block').then((m) => m.CoreBlockComponent),
    });
  }
}
