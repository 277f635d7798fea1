import { NgModule, inject } from '@angular/core';

import { CorePagesProvider } from '@providers/nav/pages';

/** Pages that show one piece of content on its own. */
@NgModule()
export class CoreViewerModule {
  constructor() {
    inject(CorePagesProvider).register({
      CoreViewerIframePage: () => import('./pages/iframe/iframe').then((m) => m.CoreViewerIframePage),
      CoreViewerImagePage: () => import('./pages/image/image').then((m) => m.CoreViewerImagePage),
      CoreViewerTextPage: () => import('./pages/text/text').then((m) => m.CoreViewerTextPage),
    });
  }
}
