import type { CoreFeature } from '@providers/features';

/** A text that the site's administrators have written, under a title of theirs. */
export const AddonBlockHtmlModule: CoreFeature = {
  handlers: {
    CoreBlockDelegate: {
      name: 'AddonBlockHtml',
      blockName: 'html',
      getDisplayData: async (_, { contents }) => ({
        title: contents?.title ?? '',
        class: 'addon-block-html',
        component: (await import('@core/block/components/pre-rendered/pre-rendered')).CoreBlockPreRenderedComponent,
      }),
    },
  },
};
