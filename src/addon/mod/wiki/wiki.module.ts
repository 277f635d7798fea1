import { activityFeature } from '@core/course/classes/activity';
import { feedArea } from '@core/tag/feed-area';
import { lazyService } from '@providers/features';

/** Pages that people of a course write together. */
export const AddonModWikiModule = activityFeature({
  name: 'AddonModWiki',
  modName: 'wiki',
  component: () => import('./components/index/index').then((m) => m.AddonModWikiIndexComponent),
  download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModWikiPrefetchHandler) },
  pages: {
    AddonModWikiEditPage: () => import('./pages/edit/edit').then((m) => m.AddonModWikiEditPage),
    AddonModWikiMapPage: () => import('./pages/map/map').then((m) => m.AddonModWikiMapPage),
    AddonModWikiSubwikiPickerComponent: () =>
      import('./components/subwiki-picker/subwiki-picker').then((m) => m.AddonModWikiSubwikiPickerComponent),
  },
  offline: {
    AddonModWiki: () => import('./providers/sync').then((m) => m.AddonModWikiSyncProvider),
  },
  handlers: {
    CoreTagAreaDelegate: feedArea('mod_wiki', 'wiki_pages', 'addon.mod_wiki.wikipages'),
    CoreContentLinksDelegate: () => {
      const links = lazyService(() => import('./providers/links').then((m) => m.AddonModWikiLinksProvider));

      return {
        name: 'AddonModWikiPage',
        pattern: /^\/wiki\/(page|edit|create)$/,
        getActions: ({ path, params }) => [
          {
            message: 'core.view',
            icon: 'eye',
            action: async (siteId, navCtrl) => (await links()).open(path, params, siteId, navCtrl),
          },
        ],
      };
    },
  },
});
