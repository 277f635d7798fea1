import { NgModule, inject } from '@angular/core';

import { lazyPrefetchHandler } from '@core/course/classes/lazy-prefetch-handler';
import { CoreCourseModuleDelegate } from '@core/course/providers/module-delegate';
import { CoreCourseModulePrefetchDelegate } from '@core/course/providers/module-prefetch-delegate';
import { CorePagesProvider } from '@providers/nav/pages';

import { AddonModPageModuleHandler } from './providers/module-handler';

@NgModule()
export class AddonModPageModule {
  constructor() {
    inject(CorePagesProvider).register({
      AddonModPageIndexPage: () => import('./pages/index/index').then((m) => m.AddonModPageIndexPage),
    });
    inject(CoreCourseModuleDelegate).registerHandler(new AddonModPageModuleHandler());
    inject(CoreCourseModulePrefetchDelegate).registerHandler(
      lazyPrefetchHandler({ name: 'AddonModPage', modName: 'page', component: 'AddonModPage', isResource: true }, () =>
        import('./providers/prefetch-handler').then((m) => m.AddonModPagePrefetchHandler),
      ),
    );
  }
}
