import { Injectable, inject } from '@angular/core';

import { CoreCanceledError, CoreError, CoreNetworkError } from '@classes/errors';
import type { CoreSite } from '@classes/site';
import { CoreAppProvider } from '@providers/app';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import type { CoreCourseModuleRecord } from '../server';

interface ModuleDownloads {
  modules: CoreCourseModuleRecord[];
  site: CoreSite;
  /** The user has deleted it since all of them began. */
  isDeleted(module: CoreCourseModuleRecord): boolean;
  isNeeded(module: CoreCourseModuleRecord): Promise<boolean>;
  download(module: CoreCourseModuleRecord): Promise<void>;
  onProgress?(count: number, total: number): void;
}

interface FailedDownload {
  module: CoreCourseModuleRecord;
  error: unknown;
}

const PARALLEL_DOWNLOADS = 4;
/** Longer lists of what is missing are cut: nobody reads them, and the course shows the same. */
const MAX_NAMED = 50;
/** In milliseconds. */
const REACH_PATIENCE = 10000;

/** Downloads many modules, a few at once, and says in the end what is missing. */
@Injectable({ providedIn: 'root' })
export class CoreCourseModuleDownloads {
  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly filters = inject(CoreFilterProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** One that fails doesn't keep the others from being downloaded. It ends when the connection or the session does. */
  async run({ modules, site, isDeleted, isNeeded, download, onProgress }: ModuleDownloads): Promise<void> {
    const siteId = site.getId();
    const total = modules.length;
    const failed: FailedDownload[] = [];
    const waiting = [...modules];
    let count = 0;
    let isBroken = false;
    const isOpen = (): boolean => siteId === this.sites.getCurrentSiteId();
    const goesOn = (): boolean => !isBroken && this.app.isOnline() && isOpen();
    onProgress?.(0, total);

    const work = async (): Promise<void> => {
      while (waiting.length && goesOn()) {
        const module = waiting.shift()!;
        try {
          if (!isDeleted(module) && (await isNeeded(module))) {
            await download(module);
          }
        } catch (error) {
          failed.push({ module, error });
          // One file may be out of reach; when the site is, hundreds of others needn't be tried.
          isBroken ||= error instanceof CoreNetworkError && !(await this.isSiteReachable(site));
        }
        onProgress?.(++count, total);
      }
    };
    await Promise.all(Array.from({ length: PARALLEL_DOWNLOADS }, work));

    if (!goesOn() && (failed.length || waiting.length)) {
      throw isOpen()
        ? new CoreNetworkError(
            this.translate.instant('core.course.downloadbroken', { count: failed.length + waiting.length, total }),
          )
        : new CoreCanceledError();
    }
    // Who removes an activity while it is being downloaded knows that it is missing.
    failed.push(...modules.filter(isDeleted).map((module) => ({ module, error: new CoreCanceledError() })));
    const told = failed.filter(({ error }) => !(error instanceof CoreCanceledError));
    if (failed.length) {
      throw told.length && total > 1 ? new CoreError(this.describe(told, total)) : failed[0].error;
    }
  }

  private async isSiteReachable(site: CoreSite): Promise<boolean> {
    try {
      await site.call('core_site_get_info', {}, { timeout: REACH_PATIENCE });

      return true;
    } catch (error) {
      return !(error instanceof CoreNetworkError);
    }
  }

  /** Says which modules are missing, by what kept them. */
  private describe(failed: FailedDownload[], total: number): string {
    const byReason = new Map<string, string[]>();
    for (const { module, error } of failed) {
      const reason = this.domUtils.getErrorMessage(error) ?? '';
      byReason.set(reason, [...(byReason.get(reason) ?? []), `• ${this.filters.plain(module.name)}`]);
    }

    return [
      this.translate.instant(failed.length < total ? 'core.course.downloadfailed' : 'core.course.downloadfailedall', {
        count: failed.length,
        total,
      }),
      ...Array.from(byReason, ([reason, names]) => {
        const rest = names.length - MAX_NAMED;

        return [
          reason,
          ...names.slice(0, MAX_NAMED),
          rest > 0 && this.translate.instant('core.course.andmore', { $a: rest }),
        ]
          .filter(Boolean)
          .join('\n');
      }),
    ].join('\n\n');
  }
}
