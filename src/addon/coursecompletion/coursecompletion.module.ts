/*
 * Registers the completion report with the app in four places: as a page, as an option of a
 * course, in the profile of a participant and as the target of completion links. The course option
 * shows the component itself for the current user, while profile and link push the page with a
 * user id. Page, component and provider come through dynamic imports, so they are loaded when
 * first needed.
 */
import { inject } from '@angular/core';

import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { type CoreFeature, lazyService } from '@providers/features';

const COMMON = { name: 'AddonCourseCompletion', priority: 350 };
const TITLE = 'addon.coursecompletion.coursecompletion';
/** Of a course, for those who have it there and for those who see that of others. */
const OPTION = 'coursecompletion';

const service = () =>
  lazyService(() => import('./providers/coursecompletion').then((m) => m.AddonCourseCompletionProvider));

/** What somebody still has to do to complete a course. */
export const AddonCourseCompletionModule: CoreFeature = {
  pages: {
    AddonCourseCompletionReportPage: () =>
      import('./pages/report/report').then((m) => m.AddonCourseCompletionReportPage),
  },
  handlers: {
    CoreCourseOptionsDelegate: () => {
      const completion = service();

      return {
        ...COMMON,
        isEnabledForCourse: (_courseId, _access, navOptions) => !!navOptions?.[OPTION],
        getDisplayData: async () => ({
          title: TITLE,
          component: (await import('./components/report/report')).AddonCourseCompletionReportComponent,
        }),
        // No user id means the current user of that site. The record is dropped here, as the
        // caller waits for the request and not for its result.
        prefetch: async ({ id }, siteId) =>
          void (await (await completion()).getCompletion(id, undefined, siteId, { getFromCache: false })),
      };
    },
    CoreUserDelegate: () => {
      const completion = service();

      // The course and the right are checked before the site is asked, so a profile outside a
      // course costs no request. Users who are not tracked get no entry.
      return {
        ...COMMON,
        type: 'newpage',
        // Also those who teach have a profile in the course.
        isEnabledForUser: async ({ id }, courseId, _navOptions, admOptions, load) =>
          !!courseId &&
          !!admOptions?.[OPTION] &&
          (await (await completion()).getCompletion(courseId, id, load?.siteId, load?.preSets)).tracked,
        getDisplayData: () => ({
          title: TITLE,
          icon: 'checkmark-circle',
          action: (_event, navCtrl, { id }, courseId) =>
            navCtrl.push('AddonCourseCompletionReportPage', { courseId: courseId!, userId: id }),
        }),
      };
    },
    CoreContentLinksDelegate: () => {
      const links = inject(CoreContentLinksHelperProvider);

      return {
        name: COMMON.name,
        pattern: /^\/completion$/,
        // A link without userid gives Number(undefined), which is NaN. That is falsy, so the
        // report falls back to the current user.
        getActions: ({ params: { courseid, userid } }) => [
          links.pageAction('AddonCourseCompletionReportPage', { courseId: Number(courseid), userId: Number(userid) }),
        ],
      };
    },
  },
};
