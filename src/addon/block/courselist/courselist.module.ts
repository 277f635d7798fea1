import { NgModule, inject } from '@angular/core';

import { CoreBlockDelegate } from '@core/block/providers/delegate';

/** The way to the user's courses. */
@NgModule()
export class AddonBlockCourseListModule {
  constructor() {
    inject(CoreBlockDelegate).registerHandler({
      name: 'AddonBlockCourseList',
      blockName: 'course_list',
      getDisplayData: async () => ({
        title: 'core.courses.mycourses',
        class: 'addon-block-courselist',
        component: (await import('@core/block/components/only-title/only-title')).CoreBlockOnlyTitleComponent,
        link: 'CoreCoursesMyCoursesPage',
      }),
    });
  }
}
