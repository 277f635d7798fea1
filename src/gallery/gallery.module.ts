import type { CoreFeature } from '@providers/features';

import { DETAIL_PAGES, GALLERY_PAGES } from './pages';

export const GalleryModule: CoreFeature = {
  pages: {
    ...GALLERY_PAGES,
    ...DETAIL_PAGES,
    GalleryIndexPage: () => import('./pages/index').then((m) => m.GalleryIndexPage),
  },
  offline: {
    GalleryNotes: () => import('./notes').then((m) => m.GalleryNotesSync),
  },
  packageResults: {
    lesson: () => import('./lesson').then((m) => m.GalleryLesson),
  },
  handlers: {
    CoreRatingProvider: {
      component: 'gallery',
      amend: (site, _rating, change) =>
        site.amendWsCache('gallery_get_answers', {}, ({ ratinginfo }) => change(ratinginfo)),
    },
    CoreMainMenuDelegate: [
      {
        name: 'Gallery',
        priority: 100,
        getDisplayData: () => ({ title: 'Gallery', icon: 'apps', page: 'GalleryIndexPage' }),
      },
      {
        name: 'GalleryNotes',
        priority: 50,
        getDisplayData: () => ({
          title: 'Notes',
          icon: 'create',
          page: 'GalleryEntryPage',
          pageParams: { name: 'Notes' },
          badge: 2,
        }),
      },
    ],
  },
};
