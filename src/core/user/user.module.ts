import { type CoreFeature, lazyService } from '@providers/features';

export const CoreUserModule: CoreFeature = {
  pages: {
    CoreUserAboutPage: () => import('./pages/about/about').then((m) => m.CoreUserAboutPage),
    CoreUserParticipantsPage: () => import('./pages/participants/participants').then((m) => m.CoreUserParticipantsPage),
    CoreUserProfilePage: () => import('./pages/profile/profile').then((m) => m.CoreUserProfilePage),
  },
  handlers: {
    CoreCourseOptionsDelegate: () => {
      const users = lazyService(() => import('./providers/user').then((m) => m.CoreUserProvider));

      return {
        name: 'CoreUserParticipants',
        priority: 600,
        isEnabled: (site) => site.wsAvailable('core_user_get_participants'),
        isEnabledForCourse: (_courseId, _access, navOptions) => navOptions?.['participants'] ?? true,
        getDisplayData: async () => ({
          title: 'core.user.participants',
          component: (await import('./components/participants/participants')).CoreUserParticipantsComponent,
        }),
        prefetch: async ({ id }, siteId) =>
          void (await (await users()).getParticipants(id, 0, undefined, '', siteId, { getFromCache: false })),
      };
    },
    CoreTagAreaDelegate: {
      name: 'CoreUser',
      component: 'core',
      itemType: 'user',
      nameKey: 'core.user.users',
      parseContent: (users) => users,
      getComponent: () => import('./components/tag-area/tag-area').then((m) => m.CoreUserTagAreaComponent),
    },
    CoreCompileProvider: {
      names: ['core-user-avatar', 'core-user-profile-field'],
      load: () => import('./components/components.module').then((m) => ({ parts: m.CoreUserComponentsModule })),
    },
  },
};
