import { inject } from '@angular/core';

import { CoreCustomURLSchemesProvider } from '@providers/custom-url-schemes';
import { type CoreFeature, lazyService } from '@providers/features';

export const CoreContentLinksModule: CoreFeature = {
  pages: {
    CoreContentLinksChooseSitePage: () =>
      import('./pages/choose-site/choose-site').then((m) => m.CoreContentLinksChooseSitePage),
  },
  start: () => {
    const launch = lazyService(() => import('./providers/launch').then((m) => m.CoreContentLinksLaunchProvider));
    inject(CoreCustomURLSchemesProvider).register('open', async (params) =>
      (await launch()).open(params.get('url') ?? ''),
    );
  },
};
