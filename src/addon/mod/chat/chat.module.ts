import { activityFeature } from '@core/course/classes/activity';

/** People of a course who write to one another at the same time. */
export const AddonModChatModule = activityFeature({
  name: 'AddonModChat',
  modName: 'chat',
  component: () => import('./components/index/index').then((m) => m.AddonModChatIndexComponent),
  download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModChatPrefetchHandler) },
  pages: {
    AddonModChatChatPage: () => import('./pages/chat/chat').then((m) => m.AddonModChatChatPage),
    AddonModChatSessionMessagesPage: () =>
      import('./pages/session-messages/session-messages').then((m) => m.AddonModChatSessionMessagesPage),
    AddonModChatSessionsPage: () => import('./pages/sessions/sessions').then((m) => m.AddonModChatSessionsPage),
    AddonModChatUsersPage: () => import('./pages/users/users').then((m) => m.AddonModChatUsersPage),
  },
});
