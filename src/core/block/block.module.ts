import { NgModule, inject } from '@angular/core';

import { CoreCourseFormatDelegate } from '@core/course/providers/format-delegate';
import { CoreCoursesDashboardProvider } from '@core/courses/providers/dashboard';

@NgModule()
export class CoreBlockModule {
  constructor() {
    inject(CoreCoursesDashboardProvider).registerBlockHost({
      component: () => import('./components/block/block').then((m) => m.CoreBlockComponent),
    });
    inject(CoreCourseFormatDelegate).registerBlocksColumn(() =>
      import('./components/course-blocks/course-blocks').then((m) => m.CoreBlockCourseBlocksComponent),
    );
  }
}
