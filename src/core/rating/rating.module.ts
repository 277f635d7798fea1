/*
 * Registers the ratings page, the sender of waiting ratings and the rating widgets; each is a
 * dynamic import, so its code loads when its function is called.
 */
import type { CoreFeature } from '@providers/features';

export const CoreRatingModule: CoreFeature = {
  pages: {
    CoreRatingRatingsPage: () => import('./pages/ratings/ratings').then((m) => m.CoreRatingRatingsPage),
  },
  offline: {
    CoreRating: () => import('./providers/sync').then((m) => m.CoreRatingSyncProvider),
  },
  handlers: {
    CoreCompileProvider: {
      names: ['core-rating-aggregate', 'core-rating-rate'],
      load: () => import('./components/components.module').then((m) => ({ parts: m.CoreRatingComponentsModule })),
    },
  },
};
