import { NgModule, inject } from '@angular/core';

import { CoreCustomURLSchemesProvider } from '@providers/custom-url-schemes';
import { CorePagesProvider } from '@providers/nav/pages';

import { CoreContentLinksLaunchProvider } from './providers/launch';

@NgModule()
export class CoreContentLinksModule {
  constructor() {
    const launch = inject(CoreContentLinksLaunchProvider);
    inject(CoreCustomURLSchemesProvider).register('open', (params) => launch.open(params.get('url') ?? ''));

    inject(CorePagesProvider).register({
      CoreContentLinksChooseSitePage: () =>
        import('./pages/choose-site/choose-site').then((m) => m.CoreContentLinksChooseSitePage),
    });
  }
}
