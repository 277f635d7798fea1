/*
 * Registers the block type `course_list` with a ready component from the core, imported when the
 * display data is asked for, and with the page it links to.
 */
import type { CoreFeature } from '@providers/features';

/** The way to the user's courses. */
export const AddonBlockCourseListModule: CoreFeature = {
  handlers: {
    CoreBlockDelegate: {
      name: 'AddonBlockCourseList',
      blockName: 'course_list',
      getDisplayData: async () => ({
        title: 'core.courses.mycourses',
        class: 'addon-block-courselist',
        component: (await import('@core/block/components/only-title/only-title')).CoreBlockOnlyTitleComponent,
        link: 'CoreCoursesMyCoursesPage',
      }),
    },
  },
};
