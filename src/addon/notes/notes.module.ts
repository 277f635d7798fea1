import type { CoreSite } from '@classes/site';
import { type CoreFeature, lazyService } from '@providers/features';

const isEnabled = (site: CoreSite): boolean => site.wsAvailable('core_notes_get_notes');

/** What people note about others: for themselves, for a course or for the site. */
export const AddonNotesModule: CoreFeature = {
  pages: {
    AddonNotesAddPage: () => import('./pages/add/add').then((m) => m.AddonNotesAddPage),
    AddonNotesListPage: () => import('./pages/list/list').then((m) => m.AddonNotesListPage),
  },
  offline: {
    AddonNotes: () => import('./providers/sync').then((m) => m.AddonNotesSyncProvider),
  },
  handlers: {
    CoreCourseOptionsDelegate: () => {
      const notes = lazyService(() => import('./providers/notes').then((m) => m.AddonNotesProvider));

      return {
        name: 'AddonNotes',
        priority: 200,
        isEnabled,
        isEnabledForCourse: (_courseId, { type }, navOptions) => type !== 'guest' && !!navOptions?.['notes'],
        getDisplayData: async () => ({
          title: 'addon.notes.notes',
          component: (await import('./components/list/list')).AddonNotesListComponent,
        }),
        prefetch: async ({ id }, siteId) => {
          const provider = await notes();
          await Promise.all(
            (['course', 'personal', 'site'] as const).map((type) =>
              provider.getNotes(id, type, undefined, siteId, { getFromCache: false }),
            ),
          );
        },
      };
    },
    CoreUserDelegate: {
      name: 'AddonNotes',
      type: 'newpage',
      priority: 100,
      isEnabled,
      isEnabledForUser: (_user, courseId, navOptions) => !!courseId && !!navOptions?.['notes'],
      getDisplayData: () => ({
        title: 'addon.notes.notes',
        icon: 'list',
        action: (_event, navCtrl, { id }, courseId) =>
          navCtrl.push('AddonNotesListPage', { userId: id, courseId: courseId! }),
      }),
    },
  },
};
