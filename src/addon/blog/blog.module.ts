/*
 * Hooks the blog into the main menu, courses, user profiles, links and tag areas; all but the last
 * share one check of the site. Menu, profile and link lead to the same page and differ in the
 * parameters they hand over, while a course gets the bare component.
 */
import { inject } from '@angular/core';

import type { CoreSite } from '@classes/site';
import { feedArea } from '@core/tag/feed-area';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { type CoreFeature, lazyService } from '@providers/features';

/**
 * Both must hold: a site may know the function and still have blogs switched off.
 */
const isEnabled = (site: CoreSite): boolean =>
  site.wsAvailable('core_blog_get_entries') && site.canUseAdvancedFeature('enableblogs');

export const AddonBlogModule: CoreFeature = {
  pages: {
    AddonBlogEntriesPage: () => import('./pages/entries/entries').then((m) => m.AddonBlogEntriesPage),
  },
  handlers: {
    CoreMainMenuDelegate: {
      name: 'AddonBlog',
      priority: 200,
      isEnabled,
      getDisplayData: () => ({
        title: 'addon.blog.siteblogheading',
        icon: 'fa-newspaper-o',
        page: 'AddonBlogEntriesPage',
        pageParams: {},
      }),
    },
    CoreCourseOptionsDelegate: () => {
      const blog = lazyService(() => import('./providers/blog').then((m) => m.AddonBlogProvider));

      return {
        name: 'AddonBlog',
        priority: 100,
        isEnabled,
        // Guests never get it. For others, options that are absent or don't mention blogs count as
        // a yes.
        isEnabledForCourse: (_courseId, { type }, navOptions) => type !== 'guest' && (navOptions?.['blogs'] ?? true),
        getDisplayData: async () => ({
          title: 'addon.blog.blog',
          component: (await import('./components/entries/entries')).AddonBlogEntriesComponent,
        }),
        // Downloads the first page of the course's entries, ten of them, with their authors.
        // Reading from the cache is turned off, as an old answer would otherwise do.
        prefetch: async ({ id }, siteId) =>
          void (await (await blog()).getEntries({ courseid: id }, 0, undefined, siteId, { getFromCache: false })),
      };
    },
    CoreUserDelegate: {
      name: 'AddonBlog',
      type: 'newpage',
      priority: 300,
      isEnabled,
      isEnabledForUser: () => true,
      getDisplayData: () => ({
        title: 'addon.blog.blogentries',
        icon: 'fa-newspaper-o',
        // All of them, also in a course: most entries belong to none.
        action: (_event, navCtrl, { id }) => navCtrl.push('AddonBlogEntriesPage', { userId: id }),
      }),
    },
    CoreContentLinksDelegate: () => {
      const links = inject(CoreContentLinksHelperProvider);

      return {
        name: 'AddonBlog',
        pattern: /^\/blog$/,
        isEnabled,
        // A parameter that the link lacks becomes NaN. The page's title and the list's filter both
        // treat that as not given, so /blog?entryid=7 comes down to entry 7 alone.
        getActions: ({ params }) => [
          links.pageAction('AddonBlogEntriesPage', {
            userId: Number(params['userid']),
            courseId: Number(params['courseid']),
            cmId: Number(params['cmid']),
            entryId: Number(params['entryid']),
            groupId: Number(params['groupid']),
            tagId: Number(params['tagid']),
          }),
        ],
      };
    },
    CoreTagAreaDelegate: feedArea('core', 'post', 'addon.blog.blogentries'),
  },
};
