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

/** The first screen has the connection for itself. In milliseconds. */
const UPDATE_DELAY = 1000;

/** What sites add to the application themselves. */
export const CoreSitePluginsModule: CoreFeature = {
  pages: {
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
        load: async () => (await entries()).registerMainMenuHandler,
      },
      {
        name: 'CoreSettingsDelegate',
        needsDisplayData: true,
        load: async () => (await entries()).registerSettingsHandler,
      },
      {
        name: 'CoreCourseModuleDelegate',
        delegates: ['CoreCourseModuleDelegate', 'CoreCourseModulePrefetchDelegate'],
        needsDisplayData: true,
        load: async () => (await import('./classes/module-handler')).registerModuleHandler,
      },
      { name: 'CoreCourseFormatDelegate', load: async () => (await courses()).registerCourseFormatHandler },
      {
        name: 'CoreCourseOptionsDelegate',
        needsDisplayData: true,
        load: async () => (await courses()).registerCourseOptionHandler,
      },
      {
        name: 'CoreUserDelegate',
        needsDisplayData: true,
        load: async () => (await users()).registerUserProfileHandler,
      },
      { name: 'CoreUserProfileFieldDelegate', load: async () => (await users()).registerUserProfileFieldHandler },
      { name: 'CoreBlockDelegate', load: async () => (await import('./classes/block-handler')).registerBlockHandler },
      { name: 'CoreQuestionDelegate', load: async () => (await questions()).registerQuestionHandler },
      { name: 'CoreQuestionBehaviourDelegate', load: async () => (await questions()).registerQuestionBehaviourHandler },
    ],
  },
  start: () => {
    const helper = lazyService(() => import('./providers/helper').then((m) => m.CoreSitePluginsHelperProvider));
    const store = lazyService(() => import('./providers/store').then((m) => m.CoreSitePluginsStoreProvider));
    inject(CoreSitesProvider).registerSiteTableSchemas([SITE_PLUGINS_TABLE]);
    inject(CoreSiteHandlersProvider).useSource(async (siteId, delegate) =>
      (await store()).getHandlers(siteId, delegate),
    );
    const update = async (siteId: string): Promise<void> => {
      // Whoever signs in for the first time lacks everything that the site adds.
      const isKnown = await (await store()).hasAnswered(siteId);
      await new Promise((resolve) => setTimeout(resolve, isKnown ? UPDATE_DELAY : 0));
      await (await helper()).update(siteId);
    };
    const events = inject(CoreEventsProvider);
    const ignore = (): void => undefined;
    events.on(CoreEventsProvider.LOGIN, ({ siteId }) => void update(siteId).catch(ignore));
    // The first screen learns of new courses before the helper is needed for anything else.
    events.on(
      CoreEventsProvider.MY_COURSES_CHANGED,
      (change) =>
        void helper()
          .then((provider) => provider.coursesChanged(change))
          .catch(ignore),
    );
  },
};
