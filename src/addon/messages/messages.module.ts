import { inject } from '@angular/core';

import type { CoreSite } from '@classes/site';
import type { CoreMainMenuHandlerData } from '@core/mainmenu/providers/delegate';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { type CoreFeature, lazyService } from '@providers/features';
import { CoreInitDelegate } from '@providers/init';
import { CoreSitesProvider } from '@providers/sites';

const name = 'AddonMessages';
const listPage = (site?: CoreSite) =>
  `AddonMessages${site?.wsAvailable('core_message_get_conversations') ? 'GroupConversations' : 'Index'}Page` as const;
const isEnabled = (site: CoreSite): boolean => site.wsAvailable('core_message_get_messages');
/** A message to a group comes from a user, too, and is not to open the conversation with them. */
const placeFrom = (conversationId: unknown, userId: unknown): { conversationId: number } | { userId: number } =>
  Number(conversationId) ? { conversationId: Number(conversationId) } : { userId: Number(userId) };
const badgeService = () => lazyService(() => import('./providers/badge').then((m) => m.AddonMessagesBadge));

export const AddonMessagesModule: CoreFeature = {
  pages: {
    AddonMessagesContactsPage: () => import('./pages/contacts/contacts').then((m) => m.AddonMessagesContactsPage),
    AddonMessagesConversationInfoPage: () =>
      import('./pages/conversation-info/conversation-info').then((m) => m.AddonMessagesConversationInfoPage),
    AddonMessagesDiscussionPage: () =>
      import('./pages/discussion/discussion').then((m) => m.AddonMessagesDiscussionPage),
    AddonMessagesGroupConversationsPage: () =>
      import('./pages/group-conversations/group-conversations').then((m) => m.AddonMessagesGroupConversationsPage),
    AddonMessagesIndexPage: () => import('./pages/index/index').then((m) => m.AddonMessagesIndexPage),
    AddonMessagesSearchPage: () => import('./pages/search/search').then((m) => m.AddonMessagesSearchPage),
    AddonMessagesSettingsPage: () => import('./pages/settings/settings').then((m) => m.AddonMessagesSettingsPage),
  },
  offline: {
    [name]: () => import('./providers/sync').then((m) => m.AddonMessagesSyncProvider),
  },
  handlers: {
    CoreMainMenuDelegate: () => {
      const badge = badgeService();
      const init = inject(CoreInitDelegate);
      const sites = inject(CoreSitesProvider);

      return {
        name,
        priority: 800,
        isEnabled,
        getDisplayData: () => {
          const entry: CoreMainMenuHandlerData = {
            title: 'addon.messages.messages',
            icon: 'chatbubbles',
            page: listPage(sites.getCurrentSite()),
            showBadge: true,
          };
          void init
            .firstScreen()
            .then(badge)
            .then(
              (service) => service.follow(entry),
              () => undefined,
            );

          return entry;
        },
      };
    },
    CoreCronDelegate: () => {
      const badge = badgeService();

      // The background comes back every minute, and is to find this due each time.
      return { name, interval: 50000, execute: async () => (await badge()).check() };
    },
    CoreContentLinksDelegate: () => {
      const links = inject(CoreContentLinksHelperProvider);
      const sites = inject(CoreSitesProvider);

      return {
        name,
        pattern: /^\/message$/,
        isEnabled,
        getActions: ({ params: { id, userid } }) => [
          id || userid
            ? links.pageAction('AddonMessagesDiscussionPage', placeFrom(id, userid))
            : links.pageAction(listPage(sites.getCurrentSite()), {}),
        ],
      };
    },
    CorePushNotificationsDelegate: () => {
      const links = inject(CoreContentLinksHelperProvider);

      return {
        name,
        handles: ({ eventtype }) => eventtype === 'instantmessage',
        handleClick: ({ siteId, conversationid, userfromid }) =>
          links.pageAction('AddonMessagesDiscussionPage', placeFrom(conversationid, userfromid)).action(siteId),
        getPage: ({ conversationid, userfromid }) => ({
          page: 'AddonMessagesDiscussionPage',
          pageParams: placeFrom(conversationid, userfromid),
        }),
      };
    },
    CoreSettingsDelegate: {
      name,
      isEnabled,
      getDisplayData: () => ({
        title: 'addon.messages.messagepreferences',
        icon: 'chatbubbles',
        page: 'AddonMessagesSettingsPage',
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
