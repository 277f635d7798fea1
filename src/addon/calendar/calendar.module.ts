import type { CoreFeature } from '@providers/features';

export const AddonCalendarModule: CoreFeature = {
  offline: {
    AddonCalendar: () => import('./providers/sync').then((m) => m.AddonCalendarSyncProvider),
  },
};
