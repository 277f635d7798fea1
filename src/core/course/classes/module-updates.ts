import { Injectable, inject } from '@angular/core';

import type { CoreSite } from '@classes/site';
import { CoreConstants } from '@core/constants';
import { CoreFilepoolProvider } from '@providers/filepool';
import { type CoreSiteTableSchema, CoreSitesProvider } from '@providers/sites';

import { ONLY_FROM_SITE } from '../providers/course';
import type { CoreCourseModulePrefetchHandler } from '../providers/module-prefetch-delegate';
import type { CoreCourseModuleRecord } from '../server';

interface CheckRow {
  courseId: number;
  /** On the site's clock, in milliseconds. */
  time: number;
}

const CHECK_UPDATES_TABLE: CoreSiteTableSchema = {
  name: 'check_updates_times',
  columns: [
    { name: 'courseId', type: 'INTEGER', primaryKey: true },
    { name: 'time', type: 'INTEGER', notNull: true },
  ],
};

/** How long the answer to a check of a course holds, in milliseconds. */
const CHECK_FREQUENCY = 300000;

/** Finds out which downloads the site has changed since. */
@Injectable({ providedIn: 'root' })
export class CoreCourseModuleUpdates {
  private readonly filepool = inject(CoreFilepoolProvider);

  constructor() {
    inject(CoreSitesProvider).registerSiteTableSchemas([CHECK_UPDATES_TABLE]);
  }

  /**
   * Marks what has changed outdated.
   *
   * @param force Asks also when the last answer still holds.
   * @returns Whether there is any.
   */
  async check(
    modules: { module: CoreCourseModuleRecord; handler: CoreCourseModulePrefetchHandler }[],
    courseId: number,
    force: boolean,
    site: CoreSite,
  ): Promise<boolean> {
    const db = site.getDb();
    const [last] = await db.getRecords<CheckRow>(CHECK_UPDATES_TABLE.name, { courseId });
    const now = site.now();
    // A time that is still to come was written by a clock that was wrong, and hides what has changed since.
    if (!force && last && last.time <= now && now - last.time < CHECK_FREQUENCY) {
      return false;
    }

    const packages = new Map(
      (await this.filepool.getPackages(site.getId()))
        .filter(({ status }) => status === CoreConstants.DOWNLOADED)
        .map(({ component, componentId, downloadTime }) => [packageKey(component, componentId), downloadTime]),
    );
    const candidates = modules.flatMap(({ module, handler }) => {
      const time = packages.get(packageKey(handler.component, module.id));

      return time === undefined ? [] : [{ module, handler, since: time <= now ? Math.floor(time / 1000) : 0 }];
    });
    const changed = candidates.length ? await this.findChanged(candidates, courseId, site) : [];
    for (const { module, handler } of changed) {
      await handler.invalidateContent(module.id, courseId, site.getId());
      await this.filepool.storePackageStatus(site.getId(), CoreConstants.OUTDATED, handler.component, module.id);
    }
    await db.insertRecord(CHECK_UPDATES_TABLE.name, { courseId, time: now });

    return changed.length > 0;
  }

  private async findChanged<
    Candidate extends { module: CoreCourseModuleRecord; handler: CoreCourseModulePrefetchHandler; since: number },
  >(candidates: Candidate[], courseid: number, site: CoreSite): Promise<Candidate[]> {
    const { modules } = await site.read(
      'core_course_check_updates',
      { courseid, tocheck: candidates.map(({ module, since }) => ({ cmid: module.id, since })) },
      { ...ONLY_FROM_SITE, saveToCache: false },
    );
    const updates = new Map(modules.map((entry) => [entry.cmid, entry.updates]));

    return candidates.filter(({ module, handler }) =>
      updates.get(module.id)?.some(({ name }) => handler.updatesNames?.test(name) ?? true),
    );
  }
}

/** What tells the download of one owner from the others. */
export function packageKey(component: string, componentId: string | number): string {
  return `${component}:${componentId}`;
}
