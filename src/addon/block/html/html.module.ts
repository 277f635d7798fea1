import { NgModule, inject } from '@angular/core';

import { CoreBlockDelegate } from '@core/block/providers/delegate';

/** A text that the site's administrators have written, under a title of theirs. */
@NgModule()
export class AddonBlockHtmlModule {
  constructor() {
    inject(CoreBlockDelegate).registerHandler({
      name: 'AddonBlockHtml',
      blockName: 'html',
      getDisplayData: async (_, { contents }) => ({
        title: contents?.title ?? '',
        class: 'addon-block-html',
        component: (await import('@core/block/components/pre-rendered/pre-rendered')).CoreBlockPreRenderedComponent,
      }),
    });
  }
}
