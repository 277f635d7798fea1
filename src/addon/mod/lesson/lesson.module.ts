import { activityFeature } from '@core/course/classes/activity';
import { lazyService } from '@providers/features';

export const AddonModLessonModule = activityFeature({
  name: 'AddonModLesson',
  modName: 'lesson',
  component: () => import('./components/index/index').then((m) => m.AddonModLessonIndexComponent),
  download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModLessonPrefetchHandler) },
  pages: {
    AddonModLessonMenuModalPage: () =>
      import('./pages/menu-modal/menu-modal').then((m) => m.AddonModLessonMenuModalPage),
    AddonModLessonPasswordModalPage: () =>
      import('./pages/password-modal/password-modal').then((m) => m.AddonModLessonPasswordModalPage),
    AddonModLessonPlayerPage: () => import('./pages/player/player').then((m) => m.AddonModLessonPlayerPage),
    AddonModLessonUserRetakePage: () =>
      import('./pages/user-retake/user-retake').then((m) => m.AddonModLessonUserRetakePage),
  },
  offline: {
    AddonModLesson: () => import('./providers/sync').then((m) => m.AddonModLessonSyncProvider),
  },
  handlers: {
    CoreCourseUnderWay: () => {
      const lessons = lazyService(() => import('./providers/lesson').then((m) => m.AddonModLessonProvider));

      return { getUnderWay: async (siteId) => (await lessons()).getUnderWay(siteId) };
    },
  },
});
