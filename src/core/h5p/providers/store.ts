import { Injectable, inject } from '@angular/core';
import type { FileEntry } from '@awesome-cordova-plugins/file/ngx';

import { CoreError, CoreFileErrorCode } from '@classes/errors';
import { hashText } from '@classes/hash';
import { CoreSite } from '@classes/site';
import { lockWithDatabases } from '@platform/database/shared-lock';
import { WebDatabases } from '@platform/database/web-databases';
import { addressOf } from '@platform/files/entries';
import { inParallel } from '@platform/files/web-files';
import { CoreFileProvider } from '@providers/file';
import { CoreFilepoolProvider } from '@providers/filepool';
import { identify } from '@providers/filepool/identity';
import { FILES_TABLE } from '@providers/filepool/tables';
import type { CorePackageOptions } from '@providers/packages/frames';
import { CorePackagesProvider } from '@providers/packages/packages';
import { CoreSitesProvider } from '@providers/sites';
import { CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';
import { CoreUrlUtilsProvider } from '@providers/utils/url';

import { CONTENTS_LIBRARIES_TABLE, CONTENT_TABLE, LIBRARIES_TABLE } from '../classes/tables';
import type {
  CoreH5PContentRow,
  CoreH5PLibraryRow,
  CoreH5PPackageLibraryRecord,
  CoreH5PPackageRecord,
} from '../classes/types';
import { CoreH5PProvider } from './h5p';
import { CoreH5PIndexPage, PLAYER } from './index-page';
import { CoreH5PLibraries } from './libraries';
import { CoreH5PUtilsProvider } from './utils';

/** A stored content while it plays. */
export interface CoreH5PPlayedContent {
  src: string;
  package: CorePackageOptions;
  /** Its files may go when newer ones have taken their place. */
  release(): void;
}

/**
 * Unpacks the packages that the file pool has, so that they play without a connection. The file pool stays their owner:
 * with the file goes what was unpacked.
 *
 * Each version of a package and each patch of a library has a folder of its own, and the database says which of them
 * count. So whatever ends the application, nothing half done is ever played, and what plays goes on.
 */
@Injectable({ providedIn: 'root' })
export class CoreH5PStore {
  private readonly databases = inject(WebDatabases);
  private readonly file = inject(CoreFileProvider);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly h5p = inject(CoreH5PProvider);
  private readonly indexPage = inject(CoreH5PIndexPage);
  private readonly libraries = inject(CoreH5PLibraries);
  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private readonly packages = inject(CorePackagesProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly urlUtils = inject(CoreUrlUtilsProvider);
  private readonly utils = inject(CoreH5PUtilsProvider);

  /** Versions of packages that can't be unpacked. */
  private readonly broken = new Set<string>();

  /** Whether stored packages run on this host at all. */
  get canRun(): boolean {
    return this.packages.runsStored;
  }

  getExternalH5PFolderPath(siteId: string): string {
    return `${CoreSite.folderPath(siteId)}/h5p`;
  }

  /**
   * Prepares a content to be played from the device, and unpacks it where that hasn't happened. Rejects when the device
   * can't play it.
   *
   * @param fileUrl Of the package's file, which the file pool has.
   * @param src The address at which a text embeds the package.
   */
  async open(fileUrl: string, src: string, siteId: string): Promise<CoreH5PPlayedContent> {
    if (!this.canRun) {
      throw new CoreError('Nothing can run here');
    }
    const { path } = await this.filepool.getFileRecordByUrl(siteId, fileUrl);
    await this.extractH5PFile(fileUrl, await this.file.getFile(path), siteId);

    return this.alone(siteId, async () => {
      const content = await this.getContentDataByUrl(fileUrl, siteId);
      const folder = this.getContentFolderPath(content!.foldername, siteId);
      const folders = await this.indexPage.createContentIndex(content!, folder, src, siteId);
      const site = await this.sites.getSite(siteId);
      const params = this.urlUtils.extractUrlParams(src);
      const options = this.h5p.fixDisplayOptions(this.h5p.getDisplayOptionsFromUrlParams(params, site), site);
      const release = await hold([folder, ...Object.values(folders)]);

      return {
        src: this.urlUtils.addParamsToUrl(addressOf(`${folder}/index.html`), options, undefined, true),
        package: { folder, folders: { ...folders, [PLAYER]: 'assets/h5p' } },
        release: () => {
          release();
          void this.tidyUp(siteId).catch(() => undefined);
        },
      };
    });
  }

  /** Whether the stored package can be played. What can't be unpacked once isn't tried again. */
  async canPlay(fileUrl: string, siteId: string): Promise<boolean> {
    const path = await this.filepool.getInternalUrlByUrl(siteId, fileUrl);
    const file = await this.file.getFile(path);
    const version = `${siteId}/${await this.folderNameOf(file)}`;
    if (this.broken.has(version)) {
      return false;
    }
    try {
      await this.extractH5PFile(fileUrl, file, siteId);
      await this.packages.preparedOffline(siteId);

      return true;
    } catch (error) {
      if ((error as { code?: number }).code !== CoreFileErrorCode.QuotaExceeded) {
        this.broken.add(version);
      }

      return false;
    }
  }

  /** Unpacks a stored package, unless that has happened to this very version of it. */
  async extractH5PFile(fileUrl: string, file: FileEntry, siteId: string): Promise<void> {
    const folderName = await this.folderNameOf(file);
    const folder = this.getContentFolderPath(folderName, siteId);
    // Another tab that has taken over the databases may unpack the same.
    const unpacked = `${CoreFileProvider.TMPFOLDER}/h5p/${crypto.randomUUID()}`;

    // The download and the user who plays it may both come here.
    await lockWithDatabases(this.databases, `unpack ${folder}`, async () => {
      const known = await this.getContentDataByUrl(fileUrl, siteId);
      if (known?.foldername === folderName && (await this.exists(`${folder}/content`))) {
        return;
      }
      try {
        await this.file.removeDir(unpacked).catch(() => undefined);
        await this.file.unzipFile(file.toURL(), unpacked);
        const content = await this.processH5PFiles(unpacked);
        await this.alone(siteId, () => this.install(content, { unpacked, folderName, fileUrl }, siteId));
        this.packages.prepareOffline(siteId);
      } finally {
        await this.file.removeDir(unpacked).catch(() => undefined);
        await this.tidyUp(siteId).catch(() => undefined);
      }
    });
  }

  /** Forgets what was unpacked of a package. What plays at this moment goes when it ends. */
  async deleteContentByUrl(fileUrl: string, siteId: string): Promise<void> {
    const content = await this.getContentDataByUrl(fileUrl, siteId);
    if (content) {
      await this.deleteContents([content.id], siteId);
      await this.tidyUp(siteId);
    }
  }

  private getContentFolderPath(folderName: string, siteId: string): string {
    return `${this.getExternalH5PFolderPath(siteId)}/${folderName}`;
  }

  private async getContentDataByUrl(fileUrl: string, siteId: string): Promise<CoreH5PContentRow | undefined> {
    const site = await this.sites.getSite(siteId);
    const { url } = await identify(site, fileUrl);
    const [row] = await site.getDb().getRecords<CoreH5PContentRow>(CONTENT_TABLE.name, { fileurl: url });

    return row;
  }

  /** Reads what a package holds, without changing anything. */
  private async processH5PFiles(folder: string): Promise<CoreH5PPackageRecord> {
    const read = (path: string): Promise<any> => this.file.readFile(`${folder}/${path}`, CoreFileProvider.FORMATJSON);
    const entries = await this.file.getDirectoryContents(folder);
    const libraries = entries.filter(({ name, isFile }) => !isFile && name !== 'content' && !/^[._]/.test(name));
    const [mainJsonData, contentJsonData] = await Promise.all([read('h5p.json'), read('content/content.json')]);
    const librariesJsonData: CoreH5PPackageRecord['librariesJsonData'] = {};
    await inParallel(libraries, async ({ name }) => {
      const library = await this.getLibraryData(`${folder}/${name}`);
      librariesJsonData[this.utils.libraryToString(library)] = library;
    });

    return { mainJsonData, contentJsonData, librariesJsonData };
  }

  private async getLibraryData(path: string): Promise<CoreH5PPackageLibraryRecord> {
    const [library, semantics] = await Promise.all([
      this.file.readFile<CoreH5PPackageLibraryRecord>(`${path}/library.json`, CoreFileProvider.FORMATJSON),
      // Some have nothing to describe.
      this.file.readFile(`${path}/semantics.json`, CoreFileProvider.FORMATJSON).catch(() => undefined),
    ]);
    const { majorVersion, minorVersion, patchVersion } = library;

    return {
      ...library,
      majorVersion: Number(majorVersion),
      minorVersion: Number(minorVersion),
      patchVersion: Number(patchVersion),
      semantics,
      uploadDirectory: path,
    };
  }

  private async install(
    { librariesJsonData, mainJsonData, contentJsonData }: CoreH5PPackageRecord,
    { unpacked, folderName, fileUrl }: { unpacked: string; folderName: string; fileUrl: string },
    siteId: string,
  ): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const db = site.getDb();
    await this.libraries.saveLibraries(Object.values(librariesJsonData), siteId);
    const main = mainJsonData.preloadedDependencies.find(({ machineName }) => machineName === mainJsonData.mainLibrary);
    const library = main && (await this.libraries.getLibrary(main, siteId));
    if (!library) {
      throw new CoreError(`The package has no library ${mainJsonData.mainLibrary}`);
    }

    const folder = this.getContentFolderPath(folderName, siteId);
    await this.file.removeDir(folder).catch(() => undefined);
    await this.file.moveDir(`${unpacked}/content`, `${folder}/content`);

    const { url } = await identify(site, fileUrl);
    const known = await this.getContentDataByUrl(fileUrl, siteId);
    const now = site.now();
    await db.insertRecord(CONTENT_TABLE.name, {
      ...(known && { id: known.id }),
      jsoncontent: JSON.stringify(contentJsonData),
      mainlibraryid: library.id,
      foldername: folderName,
      fileurl: url,
      filtered: null,
      timecreated: known?.timecreated ?? now,
      timemodified: now,
    });
  }

  /** Removes what belongs to no package any more, or has never come to belong to one. What plays stays. */
  private async tidyUp(siteId: string): Promise<void> {
    const isLeft = (await this.sites.getSitesIds()).includes(siteId);
    if (!isLeft) {
      await this.file.removeDir(CoreSite.folderPath(siteId)).catch(() => undefined);

      return;
    }
    await this.alone(siteId, async () => {
      const db = await this.sites.getSiteDb(siteId);
      const gone = await db.getRecordsSelect<{ id: number }>(
        CONTENT_TABLE.name,
        `fileurl NOT IN (SELECT url FROM ${FILES_TABLE.name})`,
        [],
        '',
        'id',
      );
      await this.deleteContents(
        gone.map(({ id }) => id),
        siteId,
      );
      const [contents, libraries] = await Promise.all([
        db.getRecords<CoreH5PContentRow>(CONTENT_TABLE.name, null, '', 'foldername'),
        db.getRecords<CoreH5PLibraryRow>(LIBRARIES_TABLE.name, null, '', 'foldername'),
      ]);
      await this.removeOthers(this.getExternalH5PFolderPath(siteId), [...contents, { foldername: 'libraries' }]);
      await this.removeOthers(this.libraries.getLibrariesFolderPath(siteId), libraries);
    });
  }

  private async removeOthers(folder: string, wanted: { foldername: string }[]): Promise<void> {
    const names = new Set(wanted.map(({ foldername }) => foldername));
    for (const { name } of await this.file.getDirectoryContents(folder).catch(() => [])) {
      if (!names.has(name)) {
        const path = `${folder}/${name}`;
        await navigator.locks.request(path, { ifAvailable: true }, async (isFree) =>
          isFree ? this.file.removeDir(path).catch(() => undefined) : undefined,
        );
      }
    }
  }

  private async deleteContents(ids: number[], siteId: string): Promise<void> {
    if (ids.length) {
      const list = ids.map(Number).join(', ');
      await (
        await this.sites.getSiteDb(siteId)
      ).executeBatch([
        [`DELETE FROM ${CONTENT_TABLE.name} WHERE id IN (${list})`],
        [`DELETE FROM ${CONTENTS_LIBRARIES_TABLE.name} WHERE h5pid IN (${list})`],
      ]);
    }
  }

  /** The name of the file in the pool, which is the package's own, with its version behind it. */
  private async folderNameOf(file: FileEntry): Promise<string> {
    const { size, timemodified } = await this.file.getFileInfo(file.fullPath);
    const version = (await hashText(`${size} ${timemodified}`)).slice(0, 12);

    return `${this.mimetypeUtils.removeExtension(file.name)}-${version}`;
  }

  private exists(folder: string): Promise<boolean> {
    return this.file.getDir(folder).then(
      () => true,
      () => false,
    );
  }

  /** Two packages may bring the same library, also in two windows. */
  private alone<T>(siteId: string, work: () => Promise<T>): Promise<T> {
    return lockWithDatabases(this.databases, this.getExternalH5PFolderPath(siteId), work);
  }
}

/** Keeps folders where they are, also in other windows. */
async function hold(folders: string[]): Promise<() => void> {
  let letGo!: () => void;
  const isShown = new Promise<void>((resolve) => (letGo = resolve));
  await Promise.all(
    folders.map(
      (folder) =>
        new Promise<void>((resolve, reject) => {
          navigator.locks
            .request(folder, { mode: 'shared' }, () => {
              resolve();

              return isShown;
            })
            .catch(reject);
        }),
    ),
  );

  return letGo;
}
