/*
 * Stores H5P libraries for a site, with their files in folders and their rows and dependency links
 * in the site's database. saveLibraries checks a whole package first, then moves its folders and
 * last writes rows and links in one batch. On the way back, describe turns a row into a record,
 * and findLibraryDependencies follows the dependency lists of such records to give the libraries
 * their weights. A row is found by machine name, major and minor version. The patch is a mere
 * value in it, so 1.0.1 takes the place of 1.0.0, while 1.0 and 1.1 stand side by side.
 */
import { Injectable, inject } from '@angular/core';

import type { SQLiteDBStatement } from '@classes/sqlitedb';
import { CoreError } from '@classes/errors';
import { CoreSite } from '@classes/site';
import { CoreFileProvider } from '@providers/file';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import type { CoreH5PLibrarySource } from '../classes/content-validator';
import {
  CONTENTS_LIBRARIES_TABLE,
  CONTENT_TABLE,
  LIBRARIES_TABLE,
  LIBRARY_DEPENDENCIES_TABLE,
} from '../classes/tables';
import type {
  CoreH5PAddonRecord,
  CoreH5PContentDependencyRecord,
  CoreH5PDependencyMap,
  CoreH5PDependencyType,
  CoreH5PLibraryRecord,
  CoreH5PLibraryRow,
  CoreH5PLibraryVersion,
  CoreH5PPackageLibraryRecord,
} from '../classes/types';
import { CoreH5PUtilsProvider } from './utils';

/** In this order they are loaded. */
const DEPENDENCY_LISTS = [
  ['dynamic', 'dynamicDependencies'],
  ['preloaded', 'preloadedDependencies'],
  ['editor', 'editorDependencies'],
] as const;
/**
 * SQL can't bind table names as parameters, so the queries interpolate these constants. Values
 * that come from packages go through placeholders.
 */
const { name: LIBRARIES } = LIBRARIES_TABLE;
const { name: DEPENDENCIES } = LIBRARY_DEPENDENCIES_TABLE;

/** Keeps the libraries that the contents of an account share, each version once. */
@Injectable({ providedIn: 'root' })
export class CoreH5PLibraries {
  private readonly file = inject(CoreFileProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly utils = inject(CoreH5PUtilsProvider);

  constructor() {
    // Creating the service is what registers both tables for the site databases.
    this.sites.registerSiteTableSchemas([LIBRARIES_TABLE, LIBRARY_DEPENDENCIES_TABLE]);
  }

  getLibrariesFolderPath(siteId: string): string {
    return `${CoreSite.folderPath(siteId)}/h5p/libraries`;
  }

  /**
   * Expects the foldername column of a row, not just a name and version, because folders of two
   * patches can exist at once while the older one still plays.
   */
  getLibraryFolderPath(folderName: string, siteId: string): string {
    return `${this.getLibrariesFolderPath(siteId)}/${folderName}`;
  }

  /** Nothing when it isn't installed. */
  async getLibrary(library: CoreH5PLibraryVersion, siteId: string): Promise<CoreH5PLibraryRow | undefined> {
    // The patch isn't part of the search, so whichever patch is installed answers. An empty result
    // leaves the row undefined.
    const [row] = await (
      await this.sites.getSiteDb(siteId)
    ).getRecords<CoreH5PLibraryRow>(LIBRARIES, {
      machinename: library.machineName,
      majorversion: library.majorVersion,
      minorversion: library.minorVersion,
    });

    return row;
  }

  /** For the validation of one content. */
  sourceFor(siteId: string): CoreH5PLibrarySource {
    return {
      load: async (text) => this.loadLibrary(this.utils.libraryFromString(text)!, siteId),
      // A content starts outside an editor, hence the false. The walk sets it to true itself when
      // it goes down an editor dependency.
      addDependencies: (dependencies, library, weight) =>
        this.findLibraryDependencies(dependencies, library, weight, false, siteId),
    };
  }

  /** Rejects when it isn't installed. */
  async loadLibrary(library: CoreH5PLibraryVersion, siteId: string): Promise<CoreH5PLibraryRecord> {
    const row = await this.getLibrary(library, siteId);
    if (!row) {
      throw new CoreError(`There is no library ${this.utils.libraryToString(library)}`);
    }

    return this.describe(row, siteId);
  }

  /**
   * Adds what a library needs, and what that needs in turn.
   *
   * @param editor It is only there for an editor, and so is all that it needs.
   * @returns The next weight.
   */
  async findLibraryDependencies(
    dependencies: CoreH5PDependencyMap,
    library: CoreH5PLibraryRecord,
    nextWeight: number,
    editor: boolean,
    siteId: string,
  ): Promise<number> {
    for (const [listed, list] of DEPENDENCY_LISTS) {
      // What an editor library preloads is needed by the editor alone, so it is filed under the
      // editor type and doesn't count as preloaded for the content.
      const type = editor && listed === 'preloaded' ? 'editor' : listed;
      for (const dependency of library[list] ?? []) {
        // The type is part of the key, so one library can be listed once as preloaded and once as
        // editor. The version isn't: of two versions met under the same type, the first one stays.
        const key = `${type}-${dependency.machineName}`;
        if (!dependencies.has(key)) {
          const entry = { library: await this.loadLibrary(dependency, siteId), type, weight: 0 };
          // Two libraries may need each other.
          dependencies.set(key, entry);
          // A library gets its weight after what it needs. If A needs B and B needs C, a walk from
          // A with weight 1 enters B, then C. C needs nothing and gets 1, B gets 2, and 3 is
          // returned for whatever follows.
          entry.weight = await this.findLibraryDependencies(
            dependencies,
            entry.library,
            nextWeight,
            type === 'editor',
            siteId,
          );
          nextWeight = entry.weight + 1;
        }
      }
    }

    return nextWeight;
  }

  /** Libraries that join the contents of others, in their newest versions. */
  async loadAddons(siteId: string): Promise<CoreH5PAddonRecord[]> {
    // The inner query looks at versions without addto too, so an add-on drops out once a newer
    // version of it no longer joins other contents. The pairs are compared number by number: 1.10
    // is newer than 1.9, and 2.0 newer than both.
    const rows = await (
      await this.sites.getSiteDb(siteId)
    ).getRecordsSql<CoreH5PLibraryRow>(
      `SELECT one.* FROM ${LIBRARIES} one WHERE one.addto IS NOT NULL AND NOT EXISTS (
        SELECT 1 FROM ${LIBRARIES} other WHERE other.machinename = one.machinename
        AND (other.majorversion, other.minorversion) > (one.majorversion, one.minorversion))`,
    );

    return Promise.all(
      rows.map(async (row) => ({ ...(await this.describe(row, siteId)), addTo: JSON.parse(row.addto!) })),
    );
  }

  /** The libraries of a content whose parameters are validated, in the order in which they are loaded. */
  async loadContentDependencies(
    id: number,
    siteId: string,
    type?: CoreH5PDependencyType,
  ): Promise<CoreH5PContentDependencyRecord[]> {
    // The optional condition and the list of values depend on the same type and must change
    // together, or the placeholders no longer match. Ascending weight puts a library behind those
    // that it needs.
    return (await this.sites.getSiteDb(siteId)).getRecordsSql<CoreH5PContentDependencyRecord>(
      `SELECT library.id AS libraryId, machinename AS machineName, majorversion AS majorVersion,
        minorversion AS minorVersion, patchversion AS patchVersion, preloadedjs AS preloadedJs,
        preloadedcss AS preloadedCss, dropcss AS dropCss, dependencytype AS dependencyType, foldername AS folderName
        FROM ${CONTENTS_LIBRARIES_TABLE.name} JOIN ${LIBRARIES} library ON library.id = libraryid
        WHERE h5pid = ? ${type ? 'AND dependencytype = ?' : ''} ORDER BY weight`,
      type ? [id, type] : [id],
    );
  }

  /**
   * Installs what a package brings that is new, or newer than what is there. Contents that play go on with the patch that
   * they have begun with.
   *
   * What can't be finished has no effect: until all folders are in place, nobody knows of them.
   */
  async saveLibraries(libraries: CoreH5PPackageLibraryRecord[], siteId: string): Promise<void> {
    const db = await this.sites.getSiteDb(siteId);
    const rows: (Omit<CoreH5PLibraryRow, 'id'> & { id?: number })[] = [];
    // Dependencies may point to libraries that come later in the same package, so the names are
    // gathered before the loop.
    const known = new Set(libraries.map((library) => this.utils.libraryToString(library)));
    const wanted: CoreH5PPackageLibraryRecord[] = [];

    for (const library of libraries) {
      checkPaths(library);
      const installed = await this.getLibrary(library, siteId);
      // A row alone doesn't prove that the files exist, since the site's folder can be deleted
      // while the database stays. Without its folder a library is installed again, even with the
      // same patch.
      const isThere =
        !!installed &&
        (await this.file.getDir(this.getLibraryFolderPath(installed.foldername, siteId)).then(
          () => true,
          () => false,
        ));
      // With 1.0.3 in place, a package's 1.0.3 or 1.0.2 is skipped and its 1.0.4 goes on.
      if (isThere && library.patchVersion <= installed.patchversion) {
        continue;
      }
      for (const [, list] of DEPENDENCY_LISTS) {
        for (const dependency of library[list] ?? []) {
          const name = this.utils.libraryToString(dependency);
          // A dependency has to come with the package or be installed already. Otherwise the
          // subquery in dependenciesOf would find no id for it.
          if (!known.has(name) && !(await this.getLibrary(dependency, siteId))) {
            throw new CoreError(`There is no library ${name}`);
          }
        }
      }
      wanted.push(library);
      // The id of an installed library is kept, so links from contents and other libraries still
      // point to its row. Both lists grow together, and the loop over the folders below relies on
      // their equal indexes.
      rows.push({ ...this.rowOf(library), ...(installed && { id: installed.id }) });
    }

    // Folders come before rows. If a move fails, the batch is never reached and the old rows still
    // name the old folders. Those already moved have names that no row mentions, and CoreH5PStore
    // clears them away.
    for (const [index, { foldername }] of rows.entries()) {
      await this.file.moveDir(wanted[index].uploadDirectory!, this.getLibraryFolderPath(foldername, siteId));
    }
    const statements = rows.map((row): SQLiteDBStatement => db.getSqlInsertQuery(LIBRARIES, row));
    // The rows of the libraries go first, so that the subqueries of the links find the ids
    // whatever the order in the package.
    await db.executeBatch([...statements, ...wanted.flatMap((library) => this.dependenciesOf(library))]);
  }

  /** What the package says of it, with a name of its own for the folder: no two patches ever share one. */
  private rowOf(library: CoreH5PPackageLibraryRecord): Omit<CoreH5PLibraryRow, 'id'> {
    // Practice.Text 1.0 with patch 1 gets a folder such as Practice.Text-1.0.1-1a2b3c4d. The
    // random end keeps a second installation of the same patch from moving into a folder that is
    // still there.
    const folder = this.utils.libraryToString(library, true);

    return {
      machinename: library.machineName,
      title: library.title ?? library.machineName,
      majorversion: library.majorVersion,
      minorversion: library.minorVersion,
      patchversion: library.patchVersion,
      runnable: Number(library.runnable ?? 0),
      fullscreen: Number(library.fullscreen ?? 0),
      embedtypes: (library.embedTypes ?? []).join(', '),
      preloadedjs: (library.preloadedJs ?? []).map(({ path }) => path).join(', '),
      preloadedcss: (library.preloadedCss ?? []).map(({ path }) => path).join(', '),
      droplibrarycss: (library.dropLibraryCss ?? []).map(({ machineName }) => machineName).join(', '),
      semantics: JSON.stringify(library.semantics ?? ''),
      addto: library.addTo ? JSON.stringify(library.addTo) : null,
      foldername: `${folder}.${library.patchVersion}-${crypto.randomUUID().slice(0, 8)}`,
    };
  }

  /** In the same transaction as the libraries, whose ids nobody knows yet. Contents that use them are validated again. */
  private dependenciesOf(library: CoreH5PPackageLibraryRecord): SQLiteDBStatement[] {
    // Takes three values, in the order that keyOf gives. An insert below therefore binds seven:
    // three for the library, three for the one it needs, and the type.
    const version = `(SELECT id FROM ${LIBRARIES} WHERE machinename = ? AND majorversion = ? AND minorversion = ?)`;
    const keyOf = ({ machineName, majorVersion, minorVersion }: CoreH5PLibraryVersion): unknown[] => [
      machineName,
      majorVersion,
      minorVersion,
    ];

    // The old links go first, because a newer patch may need other libraries than the one before
    // it.
    return [
      [`DELETE FROM ${DEPENDENCIES} WHERE libraryid = ${version}`, keyOf(library)],
      ...DEPENDENCY_LISTS.flatMap(([type, list]) =>
        (library[list] ?? []).map((dependency): SQLiteDBStatement => [
          `INSERT OR REPLACE INTO ${DEPENDENCIES} (libraryid, requiredlibraryid, dependencytype)
            VALUES (${version}, ${version}, ?)`,
          [...keyOf(library), ...keyOf(dependency), type],
        ]),
      ),
      [
        `UPDATE ${CONTENT_TABLE.name} SET filtered = NULL WHERE mainlibraryid = ${version}
          OR id IN (SELECT h5pid FROM ${CONTENTS_LIBRARIES_TABLE.name} WHERE libraryid = ${version})`,
        [...keyOf(library), ...keyOf(library)],
      ],
    ];
  }

  private async describe(row: CoreH5PLibraryRow, siteId: string): Promise<CoreH5PLibraryRecord> {
    // The links hold ids, and the join turns them back into names and versions, which loadLibrary
    // can look up. The lists follow the ids of the required libraries, not the order in the
    // package.
    const required = await (
      await this.sites.getSiteDb(siteId)
    ).getRecordsSql<CoreH5PLibraryVersion & { type: CoreH5PDependencyType }>(
      `SELECT machinename AS machineName, majorversion AS majorVersion, minorversion AS minorVersion,
        dependencytype AS type FROM ${DEPENDENCIES} JOIN ${LIBRARIES} ON id = requiredlibraryid
        WHERE libraryid = ? ORDER BY id`,
      [row.id],
    );

    return {
      libraryId: row.id,
      machineName: row.machinename,
      title: row.title,
      majorVersion: row.majorversion,
      minorVersion: row.minorversion,
      patchVersion: row.patchversion,
      fullscreen: row.fullscreen,
      dropLibraryCss: row.droplibrarycss,
      semantics: this.textUtils.parseJSON(row.semantics, []) || [],
      ...Object.fromEntries(
        DEPENDENCY_LISTS.map(([type, list]) => [list, required.filter((one) => one.type === type)]),
      ),
    };
  }
}

/** What a package says comes from outside, and ends up in paths. */
function checkPaths({
  machineName,
  majorVersion,
  minorVersion,
  patchVersion,
  preloadedJs = [],
  preloadedCss = [],
}: CoreH5PPackageLibraryRecord): void {
  // Scripts and styles are checked alike, and a package that lists none passes with an empty list.
  const paths = [...preloadedJs, ...preloadedCss].map(({ path }) => path);
  // A name must be a single path segment and not just dots. Versions must be whole numbers from
  // zero up, which also stops the NaN that Number gives for a missing one. Of the paths,
  // scripts/play.js passes, while /play.js, a\play.js, data:x and ../play.js are refused. Only a
  // whole segment of two dots counts, so a..b.js passes.
  if (
    !/^[^/\\]+$/.test(machineName) ||
    /^\.+$/.test(machineName) ||
    ![majorVersion, minorVersion, patchVersion].every((version) => Number.isInteger(version) && version >= 0) ||
    paths.some((path) => /^\/|\\|^[a-z]+:/i.test(path) || path.split('/').includes('..'))
  ) {
    throw new CoreError(`The library ${machineName} can't be installed`);
  }
}
