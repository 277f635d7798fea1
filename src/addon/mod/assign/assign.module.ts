import { activityHandlers } from '@core/course/classes/activity';
import type { CoreFeature } from '@providers/features';

/** Work that learners hand in, and what their teachers say to it. */
export const AddonModAssignModule: CoreFeature = {
  pages: {
    AddonModAssignEditPage: () => import('./pages/edit/edit').then((m) => m.AddonModAssignEditPage),
    AddonModAssignIndexPage: () => import('./pages/index/index').then((m) => m.AddonModAssignIndexPage),
  },
  offline: {
    AddonModAssign: () => import('./providers/sync').then((m) => m.AddonModAssignSyncProvider),
  },
  handlers: activityHandlers({
    name: 'AddonModAssign',
    modName: 'assign',
    page: 'AddonModAssignIndexPage',
    component: () => import('./components/index/index').then((m) => m.AddonModAssignIndexComponent),
    download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModAssignPrefetchHandler) },
  }),
};
