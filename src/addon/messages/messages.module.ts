import { inject } from '@angular/core';

import type { CoreFeature } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';

export const AddonMessagesModule: CoreFeature = {
  pages: {
    AddonMessagesDiscussionPage: () =>
      import('./pages/discussion/discussion').then((m) => m.AddonMessagesDiscussionPage),
    AddonMessagesGroupConversationsPage: () =>
      import('./pages/group-conversations/group-conversations').then((m) => m.AddonMessagesGroupConversationsPage),
  },
  offline: {
    AddonMessages: () => import('./providers/sync').then((m) => m.AddonMessagesSyncProvider),
  },
  handlers: {
    CoreMainMenuDelegate: {
      name: 'AddonMessages',
      priority: 800,
      isEnabled: (site) => site.wsAvailable('core_message_get_conversations'),
      getDisplayData: () => ({
        title: 'addon.messages.messages',
        icon: 'chatbubbles',
        page: 'AddonMessagesGroupConversationsPage',
      }),
    },
    CoreUserDelegate: () => {
      const sites = inject(CoreSitesProvider);

      return {
        name: 'AddonMessages:sendMessage',
        type: 'communication',
        priority: 1000,
        isEnabledForUser: ({ id }) =>
          id !== sites.getCurrentSiteUserId() && !!sites.getCurrentSite()?.wsAvailable('core_message_send_message'),
        getDisplayData: () => ({
          title: 'addon.messages.message',
          icon: 'send',
          action: (_event, nav, { id }) => nav.push('AddonMessagesDiscussionPage', { userId: id, showKeyboard: true }),
        }),
      };
    },
  },
};
