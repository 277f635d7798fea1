import { NgModule, inject } from '@angular/core';

import { CoreContentLinksDelegate } from '@providers/content-links/delegate';
import { CoreCronDelegate } from '@providers/cron';
import { CorePagesProvider } from '@providers/nav/pages';
import { CoreOfflineFeatures } from '@providers/offline/features';
import { CoreSitesProvider } from '@providers/sites';

import { COURSE_STATUS_TABLE } from './providers/course';
import { CoreCourseFormatDelegate } from './providers/format-delegate';
import { CoreCourseHelperProvider } from './providers/helper';
import { courseLinkHandlers } from './providers/link-handlers';
import { CHECK_UPDATES_TABLE } from './providers/module-prefetch-delegate';
import { CoreCourseFormatSingleActivityHandler } from './providers/single-activity-handler';

@NgModule()
export class CoreCourseModule {
  constructor() {
    inject(CoreSitesProvider).registerSiteTableSchemas([CHECK_UPDATES_TABLE, COURSE_STATUS_TABLE]);
    inject(CoreCourseFormatDelegate).registerHandler(new CoreCourseFormatSingleActivityHandler());

    const links = inject(CoreContentLinksDelegate);
    courseLinkHandlers().forEach((handler) => links.registerHandler(handler));

    inject(CoreOfflineFeatures).register({
      CoreCourse: () => import('./providers/sync').then((m) => m.CoreCourseSyncProvider),
    });
    const cron = inject(CoreCronDelegate);
    const helper = inject(CoreCourseHelperProvider);
    cron.registerHandler({
      name: 'CoreCourseDownloads',
      interval: 0,
      // The other tasks don't wait for a download to end.
      execute: async () => void helper.resumeCourseDownloads().catch(() => undefined),
    });

    inject(CorePagesProvider).register({
      CoreCourseSectionPage: () => import('./pages/section/section').then((m) => m.CoreCourseSectionPage),
      CoreCourseSectionSelectorPage: () =>
        import('./pages/section-selector/section-selector').then((m) => m.CoreCourseSectionSelectorPage),
      CoreCourseUnsupportedModulePage: () =>
        import('./pages/unsupported-module/unsupported-module').then((m) => m.CoreCourseUnsupportedModulePage),
      CoreCourseListModTypePage: () =>
        import('./pages/list-mod-type/list-mod-type').then((m) => m.CoreCourseListModTypePage),
      CoreCoursePickerMenuPopoverComponent: () =>
        import('./components/course-picker-menu/course-picker-menu-popover').then(
          (m) => m.CoreCoursePickerMenuPopoverComponent,
        ),
    });
  }
}
