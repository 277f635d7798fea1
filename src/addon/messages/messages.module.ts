import { inject } from '@angular/core';

import type { CoreMainMenuHandlerData } from '@core/mainmenu/providers/delegate';
import { type CoreFeature, lazyService } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';

const name = 'AddonMessages';
const badgeService = () => lazyService(() => import('./providers/badge').then((m) => m.AddonMessagesBadge));

export const AddonMessagesModule: CoreFeature = {
  pages: {
    AddonMessagesConversationInfoPage: () =>
      import('./pages/conversation-info/conversation-info').then((m) => m.AddonMessagesConversationInfoPage),
    AddonMessagesDiscussionPage: () =>
      import('./pages/discussion/discussion').then((m) => m.AddonMessagesDiscussionPage),
    AddonMessagesGroupConversationsPage: () =>
      import('./pages/group-conversations/group-conversations').then((m) => m.AddonMessagesGroupConversationsPage),
  },
  offline: {
    [name]: () => import('./providers/sync').then((m) => m.AddonMessagesSyncProvider),
  },
  handlers: {
    CoreMainMenuDelegate: () => {
      const badge = badgeService();

      return {
        name,
        priority: 800,
        isEnabled: (site) => site.wsAvailable('core_message_get_conversations'),
        getDisplayData: () => {
          const entry: CoreMainMenuHandlerData = {
            title: 'addon.messages.messages',
            icon: 'chatbubbles',
            page: 'AddonMessagesGroupConversationsPage',
            showBadge: true,
          };
          void badge().then(
            (service) => service.follow(entry),
            () => undefined,
          );

          return entry;
        },
      };
    },
    CoreCronDelegate: () => {
      const badge = badgeService();

      return { name, interval: 60000, execute: async () => (await badge()).check() };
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
