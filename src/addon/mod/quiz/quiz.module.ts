import { NgModule, inject } from '@angular/core';

import { lazyPrefetchHandler } from '@core/course/classes/lazy-prefetch-handler';
import { CoreCourseModuleDelegate } from '@core/course/providers/module-delegate';
import { CoreCourseModulePrefetchDelegate } from '@core/course/providers/module-prefetch-delegate';
import { CorePagesProvider } from '@providers/nav/pages';
import { CoreOfflineFeatures } from '@providers/offline/features';

import { accessRuleHandlers } from './accessrules/handlers';
import { AddonModQuizAccessRuleDelegate } from './providers/access-rules-delegate';
import { AddonModQuizModuleHandler } from './providers/module-handler';

@NgModule()
export class AddonModQuizModule {
  constructor() {
    inject(CorePagesProvider).register({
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
    });
    inject(CoreCourseModuleDelegate).registerHandler(new AddonModQuizModuleHandler());
    inject(CoreCourseModulePrefetchDelegate).registerHandler(
      lazyPrefetchHandler({ name: 'AddonModQuiz', modName: 'quiz', component: 'AddonModQuiz' }, () =>
        import('./providers/prefetch-handler').then((m) => m.AddonModQuizPrefetchHandler),
      ),
    );
    inject(CoreOfflineFeatures).register({
      AddonModQuiz: () => import('./providers/sync').then((m) => m.AddonModQuizSyncProvider),
    });
    const rules = inject(AddonModQuizAccessRuleDelegate);
    accessRuleHandlers().forEach((handler) => rules.registerHandler(handler));
  }
}
