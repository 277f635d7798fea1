import type { CoreFeature } from '@providers/features';

export const AddonMessagesModule: CoreFeature = {
  pages: {
    AddonMessagesDiscussionPage: () =>
      import('./pages/discussion/discussion').then((m) => m.AddonMessagesDiscussionPage),
  },
  offline: {
    AddonMessages: () => import('./providers/sync').then((m) => m.AddonMessagesSyncProvider),
  },
};
