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
    AddonWorkshopAssessmentStrategyDelegate: {
      name: 'GalleryStars',
      strategyName: 'stars',
      getComponent: () => import('./pages/strategy').then((m) => m.GalleryStarsComponent),
      getOriginalValues: async ({ fields, data }) =>
        fields.map((_, index) => ({ stars: data?.[`stars_${index}`] ?? 0 })),
      hasDataChanged: (originalValues, currentValues) =>
        currentValues.some(({ stars }, index) => stars !== originalValues[index]['stars']),
      prepareAssessmentData: async (currentValues) => {
        const errors = currentValues.flatMap(({ stars }, index) => (stars ? [] : [[`stars_${index}`, 'How many?']]));
        if (errors.length) {
          throw Object.fromEntries(errors);
        }

        return Object.fromEntries(currentValues.map(({ stars }, index) => [`stars_${index}`, stars]));
      },
    },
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
