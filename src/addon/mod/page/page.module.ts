import { NgModule, inject } from '@angular/core';

import { CoreCourseModuleDelegate } from '@core/course/providers/module-delegate';
import { CoreCourseModulePrefetchDelegate } from '@core/course/providers/module-prefetch-delegate';
import { CorePagesProvider } from '@providers/nav/pages';

import { AddonModPageModuleHandler } from './providers/module-handler';
import { AddonModPagePrefetchHandler } from './providers/prefetch-handler';

@NgModule()
export class AddonModPageModule {
  constructor() {
    inject(CorePagesProvider).register({
      AddonModPageIndexPage: () => import('./pages/index/index').then((m) => m.AddonModPageIndexPage),
    });
    inject(CoreCourseModuleDelegate).registerHandler(new AddonModPageModuleHandler());
    inject(CoreCourseModulePrefetchDelegate).registerHandler(inject(AddonModPagePrefetchHandler));
  }
}
