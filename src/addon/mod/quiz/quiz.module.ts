import { activityHandlers } from '@core/course/classes/activity';
import { type CoreFeature, lazyService } from '@providers/features';

export const AddonModQuizModule: CoreFeature = {
  pages: {
    AddonModQuizAttemptPage: () => import('./pages/attempt/attempt').then((m) => m.AddonModQuizAttemptPage),
    AddonModQuizConnectionErrorComponent: () =>
      import('./components/connection-error/connection-error').then((m) => m.AddonModQuizConnectionErrorComponent),
    AddonModQuizIndexPage: () => import('./pages/index/index').then((m) => m.AddonModQuizIndexPage),
    AddonModQuizNavigationModalPage: () =>
      import('./pages/navigation-modal/navigation-modal').then((m) => m.AddonModQuizNavigationModalPage),
    AddonModQuizPlayerPage: () => import('./pages/player/player').then((m) => m.AddonModQuizPlayerPage),
    AddonModQuizPreflightModalPage: () =>
      import('./pages/preflight-modal/preflight-modal').then((m) => m.AddonModQuizPreflightModalPage),
    AddonModQuizReviewPage: () => import('./pages/review/review').then((m) => m.AddonModQuizReviewPage),
  },
  offline: {
    AddonModQuiz: () => import('./providers/sync').then((m) => m.AddonModQuizSyncProvider),
  },
  handlers: {
    ...activityHandlers({
      name: 'AddonModQuiz',
      modName: 'quiz',
      page: 'AddonModQuizIndexPage',
      component: () => import('./components/index/index').then((m) => m.AddonModQuizIndexComponent),
      download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModQuizPrefetchHandler) },
    }),
    CoreSettingsStorage: () => {
      const quizzes = lazyService(() => import('./providers/quiz').then((m) => m.AddonModQuizProvider));

      return { getNamesUnderWay: async (siteId) => (await quizzes()).getNamesUnderWay(siteId) };
    },
  },
};
