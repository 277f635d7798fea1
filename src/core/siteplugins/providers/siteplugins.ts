import { Injectable, inject } from '@angular/core';

import { dropNull } from '@classes/missing';
import type { CoreSiteWSPreSets } from '@classes/site';
import { lazyService } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { CoreUtilsProvider } from '@providers/utils/utils';

import type { CoreSitePluginsHandlerRecord } from '../classes/handler';
import type {
  CoreSitePluginsContentRecord,
  CoreSitePluginsHandlerSchema,
  CoreSitePluginsPluginRecord,
  CoreSitePluginsRestriction,
} from '../server';

/** Reaches the site for its plugins, and knows the handlers that they have. */
@Injectable({ providedIn: 'root' })
export class CoreSitePluginsProvider {
  /** Owner of the files that plugins have for their look. */
  static readonly COMPONENT = 'CoreSitePlugins';

  /** Something of a site runs in the application. */
  hasSitePluginsLoaded = false;

  private readonly courses = lazyService(() => import('@providers/courses').then((m) => m.CoreCoursesProvider));
  private readonly sites = inject(CoreSitesProvider);
  private readonly utils = inject(CoreUtilsProvider);
  private readonly records = new Map<string, CoreSitePluginsHandlerRecord>();

  /** Neither of the first two has a dot in it. */
  getHandlerUniqueName({ component, addon }: CoreSitePluginsPluginRecord, handlerName: string): string {
    return `${component}.${addon}.${handlerName}`;
  }

  setHandlerRecord(name: string, record: CoreSitePluginsHandlerRecord): void {
    this.records.set(name, record);
  }

  getHandlerRecord(name = ''): CoreSitePluginsHandlerRecord | undefined {
    return this.records.get(name);
  }

  getHandlerRecords(): CoreSitePluginsHandlerRecord[] {
    return [...this.records.values()];
  }

  removeHandlerRecord(name: string): void {
    this.records.delete(name);
  }

  async getMethodContent(
    component: string,
    method: string,
    args: Record<string, unknown> = {},
    preSets: CoreSiteWSPreSets = {},
    siteId?: string,
  ): Promise<CoreSitePluginsContentRecord> {
    const site = await this.sites.getSite(siteId);

    const { otherdata, ...content } = await site.readByName(
      'tool_mobile_get_plugin_content',
      { component, method, args },
      preSets,
    );

    // Templates tell null from a field that is missing.
    return { ...dropNull(content), ...(otherdata && { otherdata }) };
  }

  async invalidateContent(
    component: string,
    method: string,
    args: Record<string, unknown> = {},
    siteId?: string,
  ): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.invalidate('tool_mobile_get_plugin_content', { component, method, args });
  }

  /** A web service that a plugin names. */
  async callPluginWS(
    name: string,
    params: Record<string, unknown> = {},
    preSets: CoreSiteWSPreSets = {},
    siteId?: string,
  ): Promise<any> {
    return (await this.sites.getSite(siteId)).readByName(name, params, preSets);
  }

  /**
   * Calls a web service that does something.
   *
   * @param callid The site carries out what comes under one id once.
   */
  async sendPluginWS(name: string, params: Record<string, unknown>, callid: string, siteId?: string): Promise<any> {
    const site = await this.sites.getSite(siteId);
    const markStale = (): Promise<void> => site.invalidate('tool_mobile_get_plugin_content');
    // Other pages may show what it changes, also when the application ends before the answer.
    await markStale();

    // They may have asked meanwhile.
    return site.callByName(name, params, { callid }).finally(markStale);
  }

  async invalidateCallWS(name: string, params: Record<string, unknown> = {}, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidateByName(name, params);
  }

  /**
   * What a template passes on, with some of the data that it was shown with.
   *
   * @param keys Names of that data, in a list or with commas between them.
   */
  loadOtherDataInArgs(
    args: Record<string, unknown> | undefined,
    otherData: Record<string, unknown> = {},
    keys: string | string[] = [],
  ): Record<string, unknown> {
    const names = Array.isArray(keys) ? keys : keys.split(',').map((name) => name.trim());

    return { ...args, ...Object.fromEntries(names.filter(Boolean).map((name) => [name, otherData[name]])) };
  }

  /** Asks ahead for what the handler needs without a connection, and gives the answers. */
  async prefetchFunctions(
    component: string,
    args: Record<string, unknown>,
    { offlinefunctions = {} }: CoreSitePluginsHandlerSchema,
    preSets: CoreSiteWSPreSets,
    siteId?: string,
  ): Promise<unknown[]> {
    const site = await this.sites.getSite(siteId);

    return Promise.all(
      Object.keys(offlinefunctions).map((name) =>
        site.wsAvailableByName(name)
          ? this.callPluginWS(name, args, preSets, site.getId())
          : this.getMethodContent(component, name, args, preSets, site.getId()),
      ),
    );
  }

  async invalidateFunctions(
    component: string,
    args: Record<string, unknown>,
    { offlinefunctions = {} }: CoreSitePluginsHandlerSchema,
    siteId?: string,
  ): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await this.utils.allPromises(
      Object.keys(offlinefunctions).map((name) =>
        site.wsAvailableByName(name)
          ? this.invalidateCallWS(name, args, site.getId())
          : this.invalidateContent(component, name, args, site.getId()),
      ),
    );
  }

  /** Whether a handler is there for a course. */
  async isHandlerEnabledForCourse(
    courseId: number | undefined,
    restrictToEnrolled: unknown,
    restrict: CoreSitePluginsRestriction = {},
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<boolean> {
    if (restrict.courses && !restrict.courses.map(Number).includes(Number(courseId))) {
      return false;
    }

    return !restrictToEnrolled || (!!courseId && (await (await this.courses()).isUserEnrolled(courseId, siteId)));
  }

  isHandlerEnabledForUser(
    userId: number,
    restrictToCurrent: unknown,
    restrict: CoreSitePluginsRestriction = {},
  ): boolean {
    return (
      (!restrictToCurrent || userId === this.sites.getCurrentSiteUserId()) &&
      (!restrict.users || restrict.users.map(Number).includes(userId))
    );
  }
}
