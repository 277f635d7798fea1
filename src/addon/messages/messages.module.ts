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
