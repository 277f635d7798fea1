/*
 * Tells the app what a glossary offers: its view, pages, download, sending of offline work, and
 * its part in ratings, tags and links. The classes stand behind import calls, so their code is
 * loaded only when one of these functions is run.
 */
import { activityFeature } from '@core/course/classes/activity';
import { feedArea } from '@core/tag/feed-area';
import { lazyService } from '@providers/features';

/** Words of a course, explained by those who are in it. */
export const AddonModGlossaryModule = activityFeature({
  name: 'AddonModGlossary',
  modName: 'glossary',
  component: () => import('./components/index/index').then((m) => m.AddonModGlossaryIndexComponent),
  download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModGlossaryPrefetchHandler) },
  pages: {
    AddonModGlossaryEditPage: () => import('./pages/edit/edit').then((m) => m.AddonModGlossaryEditPage),
    AddonModGlossaryEntryPage: () => import('./pages/entry/entry').then((m) => m.AddonModGlossaryEntryPage),
    AddonModGlossaryModePickerPopoverComponent: () =>
      import('./components/mode-picker/mode-picker').then((m) => m.AddonModGlossaryModePickerPopoverComponent),
  },
  offline: {
    AddonModGlossary: () => import('./providers/sync').then((m) => m.AddonModGlossarySyncProvider),
  },
  handlers: {
    CoreRatingProvider: {
      component: 'mod_glossary',
      // The ratings are held in two cached answers, that of the single entry and that of the list
      // in mode 'all'. Both get the same change, or one of them would go on showing the old
      // ratings.
      amend: async (site, { itemid: entryid }, change) => {
        await site.amendWsCache('mod_glossary_get_entry', { entryid }, ({ ratinginfo }) => change(ratinginfo));
        await site.amendWsCache('mod_glossary_get_entries', { mode: 'all' }, ({ ratinginfo }) => change(ratinginfo));
      },
    },
    CoreTagAreaDelegate: feedArea('mod_glossary', 'glossary_entries', 'addon.mod_glossary.entries'),
    CoreContentLinksDelegate: () => {
      const helper = lazyService(() =>
        import('@providers/content-links/helper').then((m) => m.CoreContentLinksHelperProvider),
      );

      return {
        name: 'AddonModGlossaryEntry',
        pattern: /^\/glossary\/entry$/,
        // Parameters of a link are text, so an id of '12' becomes 12. A link that comes without a
        // course gets 0.
        getActions: async ({ params: { id }, courseId = 0 }) => [
          (await helper()).pageAction('AddonModGlossaryEntryPage', { entryId: Number(id), courseId }),
        ],
      };
    },
  },
});
