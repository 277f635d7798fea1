import { activityFeature } from '@core/course/classes/activity';
import { feedArea } from '@core/tag/feed-area';
import { lazyService } from '@providers/features';

/** Entries of the same fields, which those who are in a course collect together. */
export const AddonModDataModule = activityFeature({
  name: 'AddonModData',
  modName: 'data',
  component: () => import('./components/index/index').then((m) => m.AddonModDataIndexComponent),
  download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModDataPrefetchHandler) },
  pages: {
    AddonModDataEditPage: () => import('./pages/edit/edit').then((m) => m.AddonModDataEditPage),
    AddonModDataEntryPage: () => import('./pages/entry/entry').then((m) => m.AddonModDataEntryPage),
    AddonModDataSearchPage: () => import('./pages/search/search').then((m) => m.AddonModDataSearchPage),
  },
  offline: {
    AddonModData: () => import('./providers/sync').then((m) => m.AddonModDataSyncProvider),
  },
  handlers: {
    CoreRatingProvider: {
      component: 'mod_data',
      amend: async (site, { itemid: entryid }, change) => {
        await site.amendWsCache('mod_data_get_entry', { entryid }, ({ ratinginfo }) => change(ratinginfo));
        await site.amendWsCache('mod_data_get_entries', {}, ({ ratinginfo }) => change(ratinginfo));
      },
    },
    CoreTagAreaDelegate: feedArea('mod_data', 'data_records', 'addon.mod_data.entries'),
    CoreContentLinksDelegate: () => {
      const helper = lazyService(() =>
        import('@providers/content-links/helper').then((m) => m.CoreContentLinksHelperProvider),
      );

      return {
        name: 'AddonModDataEntry',
        pattern: /^\/data\/entry$/,
        getActions: async ({ params: { id } }) => [
          (await helper()).pageAction('AddonModDataEntryPage', { entryId: Number(id) }),
        ],
      };
    },
  },
});
