import { Injectable, inject } from '@angular/core';

import { CoreSecrets } from '@platform/secrets';
import { CoreSitesProvider, type CoreSiteTableSchema } from '@providers/sites';

/** By the names of the fields. */
export type CoreCoursePreflightData = Record<string, string>;

const TABLE: CoreSiteTableSchema = {
  name: 'course_preflight',
  columns: [
    { name: 'id', type: 'TEXT', primaryKey: true },
    { name: 'data', type: 'TEXT' },
  ],
};

/**
 * Remembers what the user has entered before an attempt, such as a password, until the attempt ends. The site needs it
 * again for answers that are sent after a restart.
 */
@Injectable({ providedIn: 'root' })
export class CoreCoursePreflightProvider {
  private readonly secrets = inject(CoreSecrets);
  private readonly sites = inject(CoreSitesProvider);

  /** What is stored, by site and id. */
  private readonly known = new Map<string, string>();

  constructor() {
    this.sites.registerSiteTableSchemas([TABLE]);
  }

  /**
   * Nothing in it when nothing is known.
   *
   * @param id Of the attempt, or whatever else was started, among those of the component.
   */
  async get(component: string, id: number, siteId = this.sites.getCurrentSiteId()): Promise<CoreCoursePreflightData> {
    const key = `${component}#${id}`;
    try {
      const db = await this.sites.getSiteDb(siteId);
      const [row] = await db.getRecords<{ data: string }>(TABLE.name, { id: key });
      const text = row ? await this.secrets.decrypt(row.data) : '{}';
      this.known.set(siteId + key, text);

      return JSON.parse(text);
    } catch {
      // If the key for decrypting is gone, the user is asked again.
      return {};
    }
  }

  async set(
    component: string,
    id: number,
    data: CoreCoursePreflightData,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const key = `${component}#${id}`;
    const text = JSON.stringify(data);
    if ((this.known.get(siteId + key) ?? '{}') === text) {
      return;
    }
    this.known.set(siteId + key, text);
    const db = await this.sites.getSiteDb(siteId);
    if (Object.keys(data).length) {
      await db.insertRecord(TABLE.name, { id: key, data: await this.secrets.encrypt(text) });
    } else {
      await db.deleteRecords(TABLE.name, { id: key });
    }
  }
}
