import { Injectable, inject } from '@angular/core';

import type { CoreSite } from '@classes/site';

import { CoreLoggerProvider } from '../logger';
import { CoreSitesProvider } from '../sites';
import { CoreFilterDelegate, type CoreFilterOptions } from './delegate';
import { CoreFilterProvider } from './filter';

const GET_FILTERS = 'core_filter_get_active_filters';
/** A text shows after this many milliseconds, also when the site is slow to say which filters are on. */
const PATIENCE = 700;

/** Formats texts with the filters of the place that they belong to. */
@Injectable({ providedIn: 'root' })
export class CoreFilterHelperProvider {
  private readonly delegate = inject(CoreFilterDelegate);
  private readonly filters = inject(CoreFilterProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreFilterHelperProvider');
  private readonly sites = inject(CoreSitesProvider);

  /** @param contextLevel "system", "user", "coursecat", "course", "module" or "block", with the id of the instance. */
  async formatTextInContext(
    text: string | null | undefined,
    contextLevel?: string | null,
    instanceId?: number | string | null,
    options: CoreFilterOptions = {},
    siteId?: string,
  ): Promise<string> {
    const names = await this.getFilters(text, contextLevel, instanceId, options, siteId);

    return this.filters.formatText(text, options, names, siteId);
  }

  /**
   * Names of the filters that are on in a context and have something to do in the text. Most texts concern none, and
   * need to know nothing of their context.
   */
  async getFilters(
    text: string | null | undefined,
    contextLevel?: string | null,
    instanceId?: number | string | null,
    options: CoreFilterOptions = {},
    siteId?: string,
  ): Promise<string[]> {
    if (!text || options.filter === false) {
      return [];
    }
    if (!this.delegate.areHandlersLoaded()) {
      await this.delegate.handlersLoaded();
    }
    const names = this.delegate.getHandlersFor(text, options).map(({ name }) => name);
    const active = names.length ? await this.getActiveFilters(contextLevel, instanceId, options, siteId) : undefined;

    return active ? names.filter((name) => active.includes(name)) : names;
  }

  /** Nothing when the site can't say it now. */
  private async getActiveFilters(
    contextLevel: string | null | undefined,
    instanceId: number | string | null | undefined,
    { courseId }: CoreFilterOptions,
    siteId: string | undefined,
  ): Promise<string[] | undefined> {
    try {
      const site = await this.sites.getSite(siteId);
      const course = Number(contextLevel === 'course' ? instanceId : courseId) || site.getSiteHomeId();
      const answer = await Promise.race([
        this.readFilters(site, course),
        new Promise<undefined>((resolve) => setTimeout(resolve, PATIENCE)),
      ]);

      return contextLevel === 'module'
        ? (answer?.modules.find(({ cmid }) => cmid === Number(instanceId))?.filters ?? answer?.filters)
        : answer?.filters;
    } catch (error) {
      this.logger.debug('The filters of a text are not known', error);

      return undefined;
    }
  }

  private async readFilters(site: CoreSite, courseid: number) {
    return site.wsAvailable(GET_FILTERS)
      ? site.read(GET_FILTERS, { courseid }, { cacheKey: `${GET_FILTERS}:${courseid}`, updateFrequency: 43200000 })
      : undefined;
  }
}
