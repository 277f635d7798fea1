/*
 * Registers the tag feature with the app: its pages, a main menu entry, the handlers of two kinds
 * of links and the components that site content may use. Pages and components are imported only
 * when their function is called, so describing the feature here doesn't load them.
 */
import { inject } from '@angular/core';

import type { CoreSite } from '@classes/site';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import type { CoreFeature } from '@providers/features';

/**
 * Judges the site it is given, not the current one, as a link may belong to another site.
 */
const isEnabled = (site: CoreSite): boolean =>
  site.wsAvailable('core_tag_get_index_per_area') && site.canUseAdvancedFeature('usetags');

export const CoreTagModule: CoreFeature = {
  pages: {
    CoreTagIndexAreaPage: () => import('./pages/index-area/index-area').then((m) => m.CoreTagIndexAreaPage),
    CoreTagIndexPage: () => import('./pages/index/index').then((m) => m.CoreTagIndexPage),
    CoreTagSearchPage: () => import('./pages/search/search').then((m) => m.CoreTagSearchPage),
  },
  handlers: {
    CoreMainMenuDelegate: {
      name: 'CoreTag',
      priority: 300,
      isEnabled,
      getDisplayData: () => ({ title: 'core.tag.tags', icon: 'pricetags', page: 'CoreTagSearchPage' }),
    },
    // A function, because `inject` works only while an injection context is active, which isn't so
    // when the module is read.
    CoreContentLinksDelegate: () => {
      const links = inject(CoreContentLinksHelperProvider);

      return [
        {
          name: 'CoreTagIndex',
          pattern: /^\/tag$/,
          isEnabled,
          // Addresses carry text: '12' becomes 12, while a missing id, '0' or anything that is no
          // number becomes `undefined`, which the index takes as not given.
          getActions: ({ params: { id, name, collectionid } }) => [
            links.pageAction('CoreTagIndexPage', {
              tagId: Number(id) || undefined,
              tagName: name,
              collectionId: Number(collectionid) || undefined,
            }),
          ],
        },
        {
          name: 'CoreTagSearch',
          pattern: /^\/tags$/,
          isEnabled,
          getActions: ({ params: { search, collectionid } }) => [
            links.pageAction('CoreTagSearchPage', { query: search, collectionId: Number(collectionid) || undefined }),
          ],
        },
      ];
    },
    CoreCompileProvider: {
      names: ['core-tag-feed', 'core-tag-list'],
      load: () => import('./components/components.module').then((m) => ({ parts: m.CoreTagComponentsModule })),
    },
  },
};
