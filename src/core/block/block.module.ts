/*
 * Offers one component to the dashboard and one to the column beside a course, each imported only
 * when its `component` function is called.
 */
import type { CoreFeature } from '@providers/features';

export const CoreBlockModule: CoreFeature = {
  handlers: {
    CoreCoursesDashboardProvider: {
      blockHost: { component: () => import('./components/block/block').then((m) => m.CoreBlockComponent) },
    },
    CoreCourseBlocksColumn: {
      component: () => import('./components/course-blocks/course-blocks').then((m) => m.CoreBlockCourseBlocksComponent),
    },
  },
};
