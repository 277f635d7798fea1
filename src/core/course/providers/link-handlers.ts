import { inject } from '@angular/core';

import type { CoreContentLinksHandler } from '@providers/content-links/delegate';

import { CoreCourseHelperProvider } from './helper';

/** Links to a course and to an activity of any type. What lies inside an activity is the activity's to open. */
export function courseLinkHandlers(): CoreContentLinksHandler[] {
  const helper = inject(CoreCourseHelperProvider);

  return [
    {
      name: 'CoreCourse',
      pattern: /^\/course$/,
      getActions: ({ params: { id, sectionid } }) => [
        {
          message: 'core.view',
          icon: 'eye',
          action: (siteId, navCtrl) => helper.getAndOpenCourse(navCtrl, Number(id), { sectionId: sectionid }, siteId),
        },
      ],
    },
    {
      name: 'CoreCourseModule',
      pattern: /^\/module$/,
      getActions: ({ params: { id } }) => [
        {
          message: 'core.view',
          icon: 'eye',
          action: (siteId, navCtrl) => helper.getAndOpenModule(navCtrl, Number(id), siteId),
        },
      ],
    },
  ];
}
