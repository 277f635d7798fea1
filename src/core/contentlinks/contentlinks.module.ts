import { NgModule, inject } from '@angular/core';

import { CorePagesProvider } from '@providers/nav/pages';

@NgModule()
export class CoreContentLinksModule {
  constructor() {
    inject(CorePagesProvider).register({
      CoreContentLinksChooseSitePage: () =>
        import('./pages/choose-site/choose-site').then((m) => m.CoreContentLinksChooseSitePage),
    });
  }
}
