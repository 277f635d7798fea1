/*
 * Registers a plugin's activity type twice: with the module delegate, which shows it, and with the
 * prefetch delegate, which decides about downloads. A plugin that names offline functions gets a
 * real prefetch handler; any other gets one that refuses downloads. The real one calls the
 * plugin's functions with the arguments of the activity's screen and hands the texts in their
 * answers to the base class as the activity's content.
 */
import { inject } from '@angular/core';

import { moduleIcon, namedIcon } from '@core/course/classes/module-icon';
import {
  type CoreCourseActivityContent,
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModulePrefetchHandler } from '@core/course/providers/module-prefetch-delegate';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreUtilsProvider } from '@providers/utils/utils';

import { CoreSitePluginsProvider } from '../providers/siteplugins';
import { type CoreSitePluginsHandlerRecord, type CoreSitePluginsRegister, servedBy } from './handler';

/** Makes the activities of a plugin usable offline. */
export class CoreSitePluginsModulePrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = this.record.name;
  /**
   * Only the prefix goes: "mod_example" is served as "example", while `component` keeps the
   * plugin's full name.
   */
  readonly modName = servedBy(this.record, 'mod_');
  readonly component = this.record.plugin.component;
  override readonly isResource = !!this.record.handlerSchema.isresource;
  override readonly updatesNames = toPattern(this.record.handlerSchema.updatesnames);

  private readonly sitePlugins = inject(CoreSitePluginsProvider);
  private readonly utils = inject(CoreUtilsProvider);

  /**
   * The field initialisers above read `record`, so it has to be assigned before they run. As a
   * parameter property it is, as long as fields are set by assignments in the constructor and not
   * as native class fields.
   */
  constructor(private readonly record: CoreSitePluginsHandlerRecord) {
    super();
  }

  override async invalidateContent(moduleId: number, courseId: number, siteId: string): Promise<void> {
    const args = await this.getArgs(moduleId, courseId, siteId);
    // Three things are kept for an activity: what the base class knows of, its files, and the
    // answers of the plugin's functions. Leaving one out would mix old content with new.
    await this.utils.allPromises([
      super.invalidateContent(moduleId, courseId, siteId),
      this.filepoolProvider.invalidateFilesByComponent(siteId, this.component, moduleId),
      this.sitePlugins.invalidateFunctions(this.component, args, this.record.handlerSchema, siteId),
    ]);
  }

  protected override async readContent(
    { id }: CoreCourseModuleRecord,
    courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<CoreCourseActivityContent> {
    const args = await this.getArgs(id, courseId, siteId);
    const { component, record } = this;

    // The functions' answers can have any shape, so the texts are collected from all their levels.
    return {
      texts: textsIn(await this.sitePlugins.prefetchFunctions(component, args, record.handlerSchema, preSets, siteId)),
    };
  }

  /** As the activity's screen asks. */
  private async getArgs(cmid: number, courseid: number, siteId: string): Promise<Record<string, unknown>> {
    // The user is that of the given site, which needn't be the current one. Downloading and
    // invalidating share these arguments; if they differed, invalidation would address other
    // answers than those downloaded.
    return { courseid, cmid, userid: (await this.sitesProvider.getSite(siteId)).getUserId() };
  }
}

/** A type of activity. Who shows it decides about its download, too. */
export function registerModuleHandler(record: CoreSitePluginsHandlerRecord, register: CoreSitePluginsRegister): void {
  const { name, plugin, handlerSchema } = record;
  const { icon: named, class: cssClass } = handlerSchema.displaydata ?? {};
  // Stays empty when the plugin names no icon. `getIconSrc` passes that on as it is, whereas
  // `getData` falls back to the icon of the activity type.
  const icon = named && namedIcon(named);
  const modName = servedBy(record, 'mod_');
  register('CoreCourseModuleDelegate', {
    name,
    modName,
    getIconSrc: () => icon,
    getData: (module) => ({
      icon: icon || moduleIcon(modName),
      title: module.name,
      class: cssClass,
      // `module` and `courseId` come after the spread, so parameters of the same names can't
      // replace them. Without a navigation controller nothing is opened.
      action: (_event, navCtrl, activity, courseId, params) =>
        navCtrl?.pushByName('CoreSitePluginsModuleIndexPage', { ...params, module: activity, courseId }),
    }),
    getMainComponent: () =>
      import('../components/module-index/module-index').then((m) => m.CoreSitePluginsModuleIndexComponent),
  });
  // An empty list of offline functions counts like a missing one. A handler is registered in
  // either case.
  register(
    'CoreCourseModulePrefetchDelegate',
    Object.keys(handlerSchema.offlinefunctions ?? {}).length
      ? new CoreSitePluginsModulePrefetchHandler(record)
      : notDownloadable(name, modName, plugin.component),
  );
}

/**
 * The functions resolve without doing anything, so a caller that doesn't ask `isDownloadable`
 * first gets no error.
 */
function notDownloadable(name: string, modName: string, component: string): CoreCourseModulePrefetchHandler {
  const nothing = async (): Promise<void> => undefined;

  return {
    name,
    modName,
    component,
    isDownloadable: () => false,
    download: nothing,
    prefetch: nothing,
    invalidateContent: nothing,
  };
}

/** All texts in the answers of a plugin. An address that stands alone is that of something which its template shows. */
function textsIn(value: unknown): string[] {
  if (typeof value === 'string') {
    // An address with other words around it stays as it is; only a text that is nothing else gets
    // wrapped as a `src` attribute.
    return [/^https?:\/\/\S+$/.test(value) ? `src="${value}"` : value];
  }

  // Goes down through arrays and objects alike: `{ a: 'x', b: [1, 'y'] }` gives "x" and "y".
  // Numbers, booleans and null add nothing.
  return value && typeof value === 'object' ? Object.values(value).flatMap(textsIn) : [];
}

/** Nothing for what is no expression: then every update counts. */
function toPattern(text?: string): RegExp | undefined {
  try {
    return text ? new RegExp(text) : undefined;
  } catch {
    // An unclosed bracket such as "(" ends up here, since `RegExp` throws on it. One bad pattern
    // must not keep the whole handler from being created.
    return undefined;
  }
}
