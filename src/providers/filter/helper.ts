import { Injectable, inject } from '@angular/core';

import { CoreSite } from '@classes/site';
import type { CoreFilterActiveRecord } from '@core/filter/server';

import { CoreLoggerProvider } from '../logger';
import { CoreSitesProvider } from '../sites';
import { CoreTranslateProvider } from '../translate';
import { CoreFilterDelegate, type CoreFilterOptions } from './delegate';
import { CoreFilterProvider } from './filter';

const GET_FILTERS = 'core_filter_get_active_filters';
/** How long a text waits for the site to say which filters are on, in milliseconds. */
const PATIENCE = 700;
/** How long the active filters are remembered before the database is asked again, in milliseconds. */
const MEMORY = 60000;

/** Formats texts with the filters of the place that they belong to. */
@Injectable({ providedIn: 'root' })
export class CoreFilterHelperProvider {
  private readonly delegate = inject(CoreFilterDelegate);
  private readonly filters = inject(CoreFilterProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreFilterHelperProvider');
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private known?: { siteId: string; time: number; answer: Promise<CoreFilterActiveRecord | undefined> };

  /** @param contextLevel "system", "user", "coursecat", "course", "module" or "block", with the id of the instance. */
  async formatTextInContext(
    text: string | null | undefined,
    contextLevel?: string | null,
    instanceId?: number | string | null,
    options: CoreFilterOptions = {},
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<string> {
    const names = await this.getFilters(text, contextLevel, instanceId, options, siteId);

    return this.filters.formatText(text, options, names, siteId);
  }

  /**
   * Sorts texts of a site as the reader sees them, in the application's language: a name may stand there in two
   * languages, or in markup.
   *
   * @returns The items with their plain texts, and the letters under which lists divide them.
   */
  async sortByText<T>(
    items: readonly T[],
    textOf: (item: T) => string | null | undefined,
    contextLevel?: string,
    instanceId?: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<{ item: T; text: string; letter: string }[]> {
    const { language } = this.translate;
    const { compare } = new Intl.Collator(language, { numeric: true, sensitivity: 'base' });
    const options = { clean: true, singleLine: true };
    const shown = await Promise.all(
      items.map(async (item) => {
        const text = await this.formatTextInContext(textOf(item), contextLevel, instanceId, options, siteId);

        return { item, text, letter: initialOf(text).toLocaleUpperCase(language) };
      }),
    );

    return shown.sort((a, b) => compare(a.text, b.text));
  }

  /**
   * Gives the names of the filters that are active in a context and have something to do in the text. Most texts need
   * none, so their context isn't looked up.
   */
  async getFilters(
    text: string | null | undefined,
    contextLevel?: string | null,
    instanceId?: number | string | null,
    options: CoreFilterOptions = {},
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<string[]> {
    if (!text) {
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
    siteId: string,
  ): Promise<string[] | undefined> {
    const active = await Promise.race([
      this.readFilters(siteId),
      new Promise<undefined>((resolve) => setTimeout(resolve, PATIENCE)),
    ]);
    const find = (level: unknown, id: unknown): string[] | undefined =>
      active?.contexts.find(({ contextlevel, instanceid }) => contextlevel === level && instanceid === Number(id))
        ?.filters;

    return find(contextLevel, instanceId) ?? find('course', courseId) ?? active?.filters;
  }

  /** Reads the active filters of the whole site with one call, because a list may show hundreds of texts. */
  private async readFilters(siteId: string): Promise<CoreFilterActiveRecord | undefined> {
    if (siteId !== this.known?.siteId || performance.now() - this.known.time > MEMORY) {
      this.known = { siteId, time: performance.now(), answer: this.fetchFilters(siteId) };
    }

    return this.known.answer;
  }

  private async fetchFilters(siteId: string): Promise<CoreFilterActiveRecord | undefined> {
    try {
      const site = await this.sites.getSite(siteId);

      return site.wsAvailable(GET_FILTERS)
        ? await site.read(
            GET_FILTERS,
            {},
            {
              updateFrequency: CoreSite.FREQUENCY_RARELY,
              onNewer: () => (this.known = undefined),
            },
          )
        : undefined;
    } catch (error) {
      this.logger.debug('The filters of a site are not known', error);

      return undefined;
    }
  }
}

/** Without its accent: "École" stands among the words with E. */
function initialOf(text: string): string {
  return [...text.normalize('NFD').replace(/\p{M}/gu, '')][0] ?? '';
}
