/*
 * Turns plugin records into handlers for course formats and for course options, which are tabs or
 * menu items. Registration reads the schema and injects the provider; the handlers' functions run
 * later and use the record they were made from. Both kinds can prefetch what the plugin shows for
 * a course.
 */
import { inject } from '@angular/core';

import { CoreSitePluginsProvider } from '../providers/siteplugins';
import { type CoreSitePluginsHandlerRecord, type CoreSitePluginsRegister, servedBy } from './handler';
import { displayOf, pluginPage } from './kinds';

/**
 * Downloads are to bring what the site answers now, so neither cache flag is set.
 */
const ONLY_FROM_SITE = { getFromCache: false, emergencyCache: false };

/** Lays out the courses of one format. */
export function registerCourseFormatHandler(
  record: CoreSitePluginsHandlerRecord,
  register: CoreSitePluginsRegister,
): void {
  // Injected here since the functions below run later, outside the injection context.
  const sitePlugins = inject(CoreSitePluginsProvider);
  const { canviewallsections, displayenabledownload, displaysectionselector, method } = record.handlerSchema;
  // A flag that the plugin leaves out counts as on: undefined gives true, while 0, false and null
  // give false.
  const isOn = (flag: unknown): boolean => flag === undefined || !!flag;
  register('CoreCourseFormatDelegate', {
    name: record.name,
    format: servedBy(record, 'format_'),
    canViewAllSections: () => isOn(canviewallsections),
    displayEnableDownload: () => isOn(displayenabledownload),
    displaySectionSelector: () => isOn(displaysectionselector),
    getCourseFormatComponent: async () =>
      method
        ? (await import('../components/course-format/course-format')).CoreSitePluginsCourseFormatComponent
        : undefined,
    // A format without a method has no content of its own, so nothing is requested.
    prefetch: async ({ id }, siteId) =>
      method && sitePlugins.getMethodContent(record.plugin.component, method, { courseid: id }, ONLY_FROM_SITE, siteId),
  });
}

/** A tab of the course page, or an item of its menu. */
export function registerCourseOptionHandler(
  record: CoreSitePluginsHandlerRecord,
  register: CoreSitePluginsRegister,
): void {
  const sitePlugins = inject(CoreSitePluginsProvider);
  const { name, plugin, handlerSchema } = record;
  const { priority, ismenuhandler, restricttoenrolledcourses } = handlerSchema;
  register('CoreCourseOptionsDelegate', {
    name,
    priority,
    isMenuHandler: !!ismenuhandler,
    // Waits for a pending update first and only then reads `record.initResult`. Taking
    // `initResult` out of the record at registration would keep judging courses by the old
    // restrictions.
    isEnabledForCourse: async (courseId) => {
      await record.updating;

      return sitePlugins.isHandlerEnabledForCourse(
        courseId,
        restricttoenrolledcourses,
        record.initResult.restrict,
        record.siteId,
      );
    },
    getDisplayData: async () => {
      const { CoreSitePluginsCourseOptionComponent: component } =
        await import('../components/course-option/course-option');

      // The handler's unique name goes along as component data, next to the title, icon and class.
      return { ...displayOf(record), component, componentData: { handlerUniqueName: name } };
    },
    // A menu item opens a page instead of a tab: for course 5 the plugin's method gets `{
    // courseid: 5 }`.
    getMenuDisplayData: (_injector, { id }) => ({ ...displayOf(record), ...pluginPage(record, { courseid: id }) }),
    prefetch: async ({ id }, siteId) => {
      await sitePlugins.prefetchFunctions(plugin.component, { courseid: id }, handlerSchema, ONLY_FROM_SITE, siteId);
    },
  });
}
