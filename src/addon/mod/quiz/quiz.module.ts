import { activityFeature } from '@core/course/classes/activity';
import { lazyService } from '@providers/features';

export const AddonModQuizModule = activityFeature({
  name: 'AddonModQuiz',
  modName: 'quiz',
  component: () => import('./components/index/index').then((m) => m.AddonModQuizIndexComponent),
  download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModQuizPrefetchHandler) },
  pages: {
    AddonModQuizAttemptPage: () => import('./pages/attempt/attempt').then((m) => m.AddonModQuizAttemptPage),
    AddonModQuizConnectionErrorComponent: () =>
      import('./components/connection-error/connection-error').then((m) => m.AddonModQuizConnectionErrorComponent),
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
    CoreSitePluginsHelperProvider: {
      name: 'AddonModQuizAccessRuleDelegate',
      load: async () => (await import('./site-plugins/access-rule')).registerQuizAccessRuleHandler,
    },
    CoreCourseUnderWay: () => {
      const quizzes = lazyService(() => import('./providers/quiz').then((m) => m.AddonModQuizProvider));

      return { getUnderWay: async (siteId) => (await quizzes()).getUnderWay(siteId) };
    },
  },
});
