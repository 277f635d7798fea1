/*
 * Plugs badges into the app: two pages that are imported on demand, a row in user profiles and a
 * handler for links to `/badges`. The row opens the list of a user's badges; a link opens that
 * list too or, when it carries a hash, a single badge. Each handler is a factory that calls
 * `inject` before it returns its object, because the methods of that object run later, outside the
 * injection context.
 */
import { inject } from '@angular/core';

import { hasSomething } from '@core/user/profile-list';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { type CoreFeature, lazyService } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';

/** The badges that users have got from their site and in their courses. */
export const AddonBadgesModule: CoreFeature = {
  pages: {
    AddonBadgesIssuedBadgePage: () =>
      import('./pages/issued-badge/issued-badge').then((m) => m.AddonBadgesIssuedBadgePage),
    AddonBadgesUserBadgesPage: () => import('./pages/user-badges/user-badges').then((m) => m.AddonBadgesUserBadgesPage),
  },
  handlers: {
    CoreUserDelegate: () => {
      const badges = lazyService(() => import('./providers/badges').then((m) => m.AddonBadgesProvider));
      const sites = inject(CoreSitesProvider);

      return {
        name: 'AddonBadges',
        type: 'newpage',
        priority: 50,
        isEnabled: (site) =>
          site.wsAvailable('core_badges_get_user_badges') && site.canUseAdvancedFeature('enablebadges'),
        // The provider is imported here, not when the handler is made. The second argument tells
        // `hasSomething` whether users look at their own profile.
        isEnabledForUser: async ({ id }, courseId = 0, _navOptions, _admOptions, load) =>
          hasSomething(
            (await badges()).getIssuedBadges(courseId, id, load?.siteId, load?.preSets),
            id === sites.getCurrentSiteUserId(),
          ),
        getDisplayData: () => ({
          title: 'addon.badges.badges',
          icon: 'trophy',
          action: (_event, navCtrl, { id }, courseId = 0) =>
            navCtrl.push('AddonBadgesUserBadgesPage', { courseId, userId: id }),
        }),
      };
    },
    CoreContentLinksDelegate: () => {
      const links = inject(CoreContentLinksHelperProvider);

      return {
        name: 'AddonBadges',
        pattern: /^\/badges$/,
        getActions: ({ params: { courseid, userid, hash } }) => {
          // A parameter that the link lacks becomes NaN, which the pages replace with their `||`:
          // `/badges?userid=5` gives user 5 and, for the course, NaN and then 0.
          const whose = { courseId: Number(courseid), userId: Number(userid) };

          return [
            hash
              ? links.pageAction('AddonBadgesIssuedBadgePage', { ...whose, badgeHash: hash })
              : links.pageAction('AddonBadgesUserBadgesPage', whose),
          ];
        },
      };
    },
  },
};
