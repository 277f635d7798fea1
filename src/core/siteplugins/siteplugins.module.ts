import { inject } from '@angular/core';

import { CoreEventsProvider } from '@providers/events';
import { type CoreFeature, lazyService } from '@providers/features';
import { CoreSiteHandlersProvider } from '@providers/site-handlers';
import { CoreSitesProvider } from '@providers/sites';

import { SITE_PLUGINS_TABLE } from './classes/table';

const entries = () => import('./classes/kinds');
const courses = () => import('./classes/course-handlers');
const users = () => import('./classes/user-handlers');
const questions = () => import('./classes/question-handlers');

/** What sites add to the application themselves. */
export const CoreSitePluginsModule: CoreFeature = {
  pages: {
    CoreSitePluginsPermissionPage: () =>
      import('./pages/permission/permission').then((m) => m.CoreSitePluginsPermissionPage),
    CoreSitePluginsPluginPage: () => import('./pages/plugin/plugin').then((m) => m.CoreSitePluginsPluginPage),
    CoreSitePluginsModuleIndexPage: () =>
      import('@core/course/pages/activity/activity').then((m) => m.CoreCourseActivityPage),
  },
  handlers: {
    CoreCompileProvider: [
      {
        names: [
          'core-site-plugins-call-ws',
          'core-site-plugins-call-ws-new-content',
          'core-site-plugins-call-ws-on-load',
          'core-site-plugins-new-content',
        ],
        load: () =>
          import('./directives/directives.module').then((m) => ({ parts: m.CoreSitePluginsDirectivesModule })),
      },
      {
        // For those who lay out courses.
        names: ['core-course-section'],
        load: async () => ({
          parts: [(await import('@core/course/components/section/section')).CoreCourseSectionComponent],
        }),
      },
    ],
    CoreSitePluginsHelperProvider: [
      {
        name: 'CoreMainMenuDelegate',
        needsDisplayData: true,
        load: () => entries().then((m) => m.registerMainMenuHandler),
      },
      {
        name: 'CoreSettingsDelegate',
        needsDisplayData: true,
        load: () => entries().then((m) => m.registerSettingsHandler),
      },
      {
        name: 'CoreCourseModuleDelegate',
        delegates: ['CoreCourseModuleDelegate', 'CoreCourseModulePrefetchDelegate'],
        needsDisplayData: true,
        load: () => import('./classes/module-handler').then((m) => m.registerModuleHandler),
      },
      { name: 'CoreCourseFormatDelegate', load: () => courses().then((m) => m.registerCourseFormatHandler) },
      {
        name: 'CoreCourseOptionsDelegate',
        needsDisplayData: true,
        load: () => courses().then((m) => m.registerCourseOptionHandler),
      },
      {
        name: 'CoreUserDelegate',
        needsDisplayData: true,
        load: () => users().then((m) => m.registerUserProfileHandler),
      },
      { name: 'CoreUserProfileFieldDelegate', load: () => users().then((m) => m.registerUserProfileFieldHandler) },
      { name: 'CoreBlockDelegate', load: () => import('./classes/block-handler').then((m) => m.registerBlockHandler) },
      { name: 'CoreQuestionDelegate', load: () => questions().then((m) => m.registerQuestionHandler) },
      {
        name: 'CoreQuestionBehaviourDelegate',
        load: () => questions().then((m) => m.registerQuestionBehaviourHandler),
      },
    ],
  },
  start: () => {
    const helper = lazyService(() => import('./providers/helper').then((m) => m.CoreSitePluginsHelperProvider));
    const store = lazyService(() => import('./providers/store').then((m) => m.CoreSitePluginsStoreProvider));
    inject(CoreSitesProvider).registerSiteTableSchemas([SITE_PLUGINS_TABLE]);
    inject(CoreSiteHandlersProvider).useSource((siteId, delegate) =>
      store().then((provider) => provider.getHandlers(siteId, delegate)),
    );
    const update = async (siteId: string): Promise<void> => {
      await (await store()).waitForScreen(siteId);
      await (await helper()).update(siteId);
    };
    const events = inject(CoreEventsProvider);
    const ignore = (): void => undefined;
    events.on(
      CoreEventsProvider.SITE_DELETED,
      () => void store().then((provider) => provider.accountDeleted(), ignore),
    );
    events.on(CoreEventsProvider.LOGIN, ({ siteId }) => void update(siteId).catch(ignore));
    // The first screen learns of new courses before the helper is needed for anything else.
    events.on(
      CoreEventsProvider.MY_COURSES_CHANGED,
      (change) => void helper().then((provider) => provider.coursesChanged(change), ignore),
    );
  },
};
