import type { CoreFeature } from '@providers/features';

export const AddonMessagesModule: CoreFeature = {
  offline: {
    AddonMessages: () => import('./providers/sync').then((m) => m.AddonMessagesSyncProvider),
  },
};
