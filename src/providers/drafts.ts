import { Injectable, inject } from '@angular/core';
import type { FileEntry } from '@awesome-cordova-plugins/file/ngx';

import { CoreEventsProvider } from './events';
import { lazyService } from './features';
import { CoreFileProvider } from './file';
import { CoreInitDelegate } from './init';
import { CoreSitesProvider, type CoreSiteTableSchema } from './sites';

export const DRAFTS_TABLE: CoreSiteTableSchema = {
  name: 'form_drafts',
  columns: [
    { name: 'id', type: 'TEXT', primaryKey: true },
    { name: 'data', type: 'TEXT' },
    { name: 'timemodified', type: 'INTEGER' },
    // Since when it has been as it is, as far as the site has told the time since.
    { name: 'unchanged', type: 'INTEGER' },
  ],
};

/** How long a draft is kept, in milliseconds. */
const LIFETIME = 30 * 24 * 60 * 60 * 1000;

/**
 * Keeps what was typed into open forms, so that it survives a reload and the end of the application. `CoreFormDraft`
 * uses this for a part of a form.
 */
@Injectable({ providedIn: 'root' })
export class CoreDraftsProvider {
  private readonly file = inject(CoreFileProvider);
  private readonly sites = inject(CoreSitesProvider);

  constructor() {
    this.sites.registerSiteTableSchemas([DRAFTS_TABLE]);
    const events = inject(CoreEventsProvider);
    const init = inject(CoreInitDelegate);
    events.on(CoreEventsProvider.SITE_DELETED, ({ siteId }) => {
      void this.file.removeDir(asideFolder(siteId)).catch(() => undefined);
    });
    const getStore = lazyService(() => import('./offline/store').then((m) => m.CoreOfflineStore));
    const getOldDrafts = lazyService(() => import('./offline/old-drafts').then((m) => m.CoreOldDrafts));
    events.on(
      CoreEventsProvider.LOGIN,
      ({ siteId }) =>
        void init
          .firstScreen()
          .then(getOldDrafts)
          .then((drafts) => drafts.show(siteId)),
    );
    // Until the site has told the time, the device may be wrong by years.
    events.on(
      CoreEventsProvider.SITE_UPDATED,
      ({ siteId }) =>
        void init
          .firstScreen()
          .then(() => this.forgetOld(siteId))
          .then(getStore)
          .then((store) => store.forgetOld(siteId))
          // The next start does it.
          .catch(() => undefined),
    );
  }

  async get<T>(siteId: string, id: string): Promise<T | undefined> {
    const db = await this.sites.getSiteDb(siteId);
    const [row] = await db.getRecords<{ data: string }>(DRAFTS_TABLE.name, { id });

    return row && JSON.parse(row.data);
  }

  /** @param data Nothing to delete the draft. */
  async set(siteId: string, id: string, data?: unknown): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const db = site.getDb();

    await (data === undefined
      ? db.deleteRecords(DRAFTS_TABLE.name, { id })
      : db.insertRecord(DRAFTS_TABLE.name, { id, data: JSON.stringify(data), timemodified: site.now() }));
  }

  /** Deletes what nobody has changed for long, and the chosen files that no draft names. */
  async forgetOld(siteId: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const db = site.getDb();
    await db.executeBatch([
      [`UPDATE ${DRAFTS_TABLE.name} SET unchanged = ? WHERE unchanged IS NULL`, [site.now()]],
      [`DELETE FROM ${DRAFTS_TABLE.name} WHERE unchanged < ?`, [site.now() - LIFETIME]],
    ]);
    const folders = await this.list(asideFolder(siteId));
    const drafts = folders.length ? await db.getRecords<{ data: string }>(DRAFTS_TABLE.name) : [];
    const texts = drafts.map(({ data }) => data).join();
    await Promise.all(
      folders.filter(({ name }) => !texts.includes(name)).map(({ fullPath }) => this.file.removeDir(fullPath)),
    );
  }

  /**
   * Gives a new folder for the copy of a file that the user has chosen, so that files with the same name don't collide.
   */
  getFolderForChosen(siteId = this.sites.getCurrentSiteId()): string {
    return `${CHOSEN}/${siteId}/${crypto.randomUUID()}`;
  }

  /** Moves the files chosen for forms out of the temporary folder, which is emptied at every start. */
  async saveChosenFiles(): Promise<void> {
    for (const siteId of await this.sites.getSitesIds()) {
      for (const { name } of await this.list(`${CHOSEN}/${siteId}`)) {
        const folder = `${CHOSEN}/${siteId}/${name}`;
        if ((await this.list(folder)).length) {
          // If a file can't be moved, the others still are.
          await this.file.moveDir(folder, `${asideFolder(siteId)}/${name}`).catch(() => undefined);
        }
      }
    }
  }

  /** Moves chosen files back into the temporary folder, and gives those that still exist. */
  async restoreChosenFiles(siteId: string, paths: string[]): Promise<FileEntry[]> {
    const entries = await Promise.all(
      paths.map((path) =>
        this.file
          .moveFile(asideFolder(siteId) + path.slice(path.indexOf(siteId) + siteId.length), path)
          .catch(() => this.file.getFile(path))
          .catch(() => undefined),
      ),
    );

    return entries.filter((entry) => !!entry);
  }

  private list(folder: string): ReturnType<CoreFileProvider['getDirectoryContents']> {
    return this.file.getDirectoryContents(folder).catch(() => []);
  }
}

const CHOSEN = `${CoreFileProvider.TMPFOLDER}/chosen`;

/** The folder is outside of the site's other files, which may be deleted to free space. */
function asideFolder(siteId: string): string {
  return `drafts/${siteId}`;
}
