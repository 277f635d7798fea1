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
  ],
};

/** By then the user has long given up the form. In milliseconds. */
const LIFETIME = 30 * 24 * 60 * 60 * 1000;

/**
 * Keeps what stands in open forms, so that it is still there after a reload and when the system has ended the
 * application. `CoreFormDraft` does so for a part of a form.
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
    const getOldDrafts = lazyService(() => import('./offline/old-drafts').then((m) => m.CoreOldDrafts));
    events.on(
      CoreEventsProvider.LOGIN,
      ({ siteId }) =>
        void init
          .firstScreen()
          .then(getOldDrafts)
          .then((drafts) => drafts.show(siteId)),
    );
  }

  async get<T>(siteId: string, id: string): Promise<T | undefined> {
    const site = await this.sites.getSite(siteId);
    const db = site.getDb();
    await db.deleteRecordsSelect(DRAFTS_TABLE.name, 'timemodified < ?', [site.now() - LIFETIME]);
    const [row] = await db.getRecords<{ data: string }>(DRAFTS_TABLE.name, { id });

    return row && JSON.parse(row.data);
  }

  /** @param data Nothing when there is no more need to keep it. */
  async set(siteId: string, id: string, data?: unknown): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const db = site.getDb();

    await (data === undefined
      ? db.deleteRecords(DRAFTS_TABLE.name, { id })
      : db.insertRecord(DRAFTS_TABLE.name, { id, data: JSON.stringify(data), timemodified: site.now() }));
  }

  /** Where the copy of a file goes that the user has chosen for a form. No two of them get in each other's way. */
  getFolderForChosen(siteId = this.sites.getCurrentSiteId()): string {
    return `${CHOSEN}/${siteId}/${crypto.randomUUID()}`;
  }

  /** Every start empties the temporary folder. What was chosen for forms is put aside before, for a while. */
  async saveChosenFiles(): Promise<void> {
    for (const siteId of await this.sites.getSitesIds()) {
      await this.removeForgotten(siteId).catch(() => undefined);
      for (const { name } of await this.list(`${CHOSEN}/${siteId}`)) {
        const folder = `${CHOSEN}/${siteId}/${name}`;
        if ((await this.list(folder)).length) {
          // One that can't be moved costs the others nothing.
          await this.file.moveDir(folder, `${asideFolder(siteId)}/${name}`).catch(() => undefined);
        }
      }
    }
  }

  /** Those of the chosen files that are still there, by their paths. They lie in the temporary folder again. */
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

  private async removeForgotten(siteId: string): Promise<void> {
    for (const { fullPath } of await this.list(asideFolder(siteId))) {
      const [file] = await this.list(fullPath);
      const { timemodified } = file ? await this.file.getFileInfo(file.fullPath) : { timemodified: 0 };
      if (timemodified < Date.now() - LIFETIME) {
        await this.file.removeDir(fullPath);
      }
    }
  }

  private list(folder: string): ReturnType<CoreFileProvider['getDirectoryContents']> {
    return this.file.getDirectoryContents(folder).catch(() => []);
  }
}

const CHOSEN = `${CoreFileProvider.TMPFOLDER}/chosen`;

/** Not among the site's other files, which may be deleted to free space. */
function asideFolder(siteId: string): string {
  return `drafts/${siteId}`;
}
