import { activityFeature } from '@core/course/classes/activity';
import { feedArea } from '@core/tag/feed-area';
import { lazyService } from '@providers/features';

export const AddonModForumModule = activityFeature({
  name: 'AddonModForum',
  modName: 'forum',
  component: () => import('./components/index/index').then((m) => m.AddonModForumIndexComponent),
  download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModForumPrefetchHandler) },
  pages: {
    AddonModForumDiscussionPage: () =>
      import('./pages/discussion/discussion').then((m) => m.AddonModForumDiscussionPage),
    AddonModForumEditPostPage: () => import('./pages/edit-post/edit-post').then((m) => m.AddonModForumEditPostPage),
    AddonModForumNewDiscussionPage: () =>
      import('./pages/new-discussion/new-discussion').then((m) => m.AddonModForumNewDiscussionPage),
    AddonModForumSortOrderSelectorPage: () =>
      import('./pages/sort-order-selector/sort-order-selector').then((m) => m.AddonModForumSortOrderSelectorPage),
    AddonForumDiscussionOptionsMenuComponent: () =>
      import('./components/discussion-options-menu/discussion-options-menu').then(
        (m) => m.AddonForumDiscussionOptionsMenuComponent,
      ),
    AddonForumPostOptionsMenuComponent: () =>
      import('./components/post-options-menu/post-options-menu').then((m) => m.AddonForumPostOptionsMenuComponent),
  },
  offline: {
    AddonModForum: () => import('./providers/sync').then((m) => m.AddonModForumSyncProvider),
    AddonModForumViews: () => import('./providers/sync').then((m) => m.AddonModForumViewsSyncProvider),
  },
  handlers: {
    CoreRatingProvider: {
      component: 'mod_forum',
      amend: (site, { itemsetid: discussionid }, change) =>
        site.amendWsCache('mod_forum_get_discussion', { discussionid }, ({ ratinginfo }) => change(ratinginfo)),
    },
    CoreTagAreaDelegate: feedArea('mod_forum', 'forum_posts', 'addon.mod_forum.forumposts'),
    CoreContentLinksDelegate: () => {
      const helper = lazyService(() =>
        import('@providers/content-links/helper').then((m) => m.CoreContentLinksHelperProvider),
      );

      return {
        name: 'AddonModForumDiscussion',
        pattern: /^\/forum\/discussion$/,
        getActions: async ({ params: { id, post } }) => [
          (await helper()).pageAction('AddonModForumDiscussionPage', {
            discussionId: Number(id),
            postId: Number(post),
          }),
        ],
      };
    },
  },
});
