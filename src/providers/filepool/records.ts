import type { SQLiteDB, SQLiteDBStatement } from '@classes/sqlitedb';

import { FILES_TABLE, LINKS_TABLE } from './tables';
import type { CoreFileLink, CoreFilepoolFileRecord } from './types';

const OWNED = `FROM ${FILES_TABLE.name} f JOIN ${LINKS_TABLE.name} l ON l.fileId = f.fileId WHERE l.component = ? AND l.componentId = ?`;
/** Databases take a limited number of values in one statement. */
const BATCH = 500;

/** A file whose id is another one now. */
export interface RenamedFile {
  fileId: string;
  newId: string;
  url: string;
}

/** What a site's database knows of its stored files. */
export class StoredFileRecords {
  constructor(private readonly db: SQLiteDB) {}

  async get(fileId: string): Promise<CoreFilepoolFileRecord | undefined> {
    const [record] = await this.db.getRecords<CoreFilepoolFileRecord>(FILES_TABLE.name, { fileId });

    return record;
  }

  async getMany(fileIds: string[]): Promise<Map<string, CoreFilepoolFileRecord>> {
    const records: CoreFilepoolFileRecord[] = [];
    for (let start = 0; start < fileIds.length; start += BATCH) {
      records.push(...(await this.db.getRecordsList(FILES_TABLE.name, 'fileId', fileIds.slice(start, start + BATCH))));
    }

    return new Map(records.map((record) => [record.fileId, record]));
  }

  getAll(): Promise<CoreFilepoolFileRecord[]> {
    return this.db.getAllRecords(FILES_TABLE.name);
  }

  getOwned({ component, componentId }: CoreFileLink): Promise<CoreFilepoolFileRecord[]> {
    return this.db.getRecordsSql(`SELECT f.* ${OWNED}`, [component, componentId]);
  }

  /** By component id, for lists of hundreds of owners. */
  async getOwnedSizes(component: string): Promise<Map<string, number>> {
    const rows = await this.db.getRecordsSql<{ componentId: string; size: number }>(
      `SELECT l.componentId, SUM(f.size) AS size FROM ${LINKS_TABLE.name} l JOIN ${FILES_TABLE.name} f ON f.fileId = l.fileId ` +
        'WHERE l.component = ? GROUP BY l.componentId',
      [component],
    );

    return new Map(rows.map(({ componentId, size }) => [componentId, size]));
  }

  /** Who uses these files, also those that have not arrived whole. */
  getLinks(fileIds: string[]): Promise<(CoreFileLink & { fileId: string })[]> {
    return fileIds.length ? this.db.getRecordsList(LINKS_TABLE.name, 'fileId', fileIds) : Promise.resolve([]);
  }

  /** The record with its links: all of it or nothing. */
  async store(record: CoreFilepoolFileRecord, links: CoreFileLink[]): Promise<void> {
    await this.db.executeBatch([
      this.db.getSqlInsertQuery(FILES_TABLE.name, record),
      ...this.linkStatements([record.fileId], links),
    ]);
  }

  async link(fileIds: string[], links: CoreFileLink[]): Promise<void> {
    await this.db.executeBatch(this.linkStatements(fileIds, links));
  }

  /** Links each file to an owner of its own. */
  async linkEach(files: { id: string; link: CoreFileLink }[]): Promise<void> {
    await this.db.executeBatch(files.flatMap(({ id, link }) => this.linkStatements([id], [link])));
  }

  async setStale(fileIds: string[]): Promise<void> {
    await this.db.executeBatch(
      fileIds.map((fileId) => [`UPDATE ${FILES_TABLE.name} SET stale = 1 WHERE fileId = ?`, [fileId]]),
    );
  }

  async move(fileId: string, path: string): Promise<void> {
    await this.db.updateRecords(FILES_TABLE.name, { path }, { fileId });
  }

  async rename(files: RenamedFile[]): Promise<void> {
    await this.db.executeBatch(
      files.flatMap(({ fileId, newId, url }): SQLiteDBStatement[] => [
        [`UPDATE OR REPLACE ${FILES_TABLE.name} SET fileId = ?, url = ? WHERE fileId = ?`, [newId, url, fileId]],
        [`UPDATE OR REPLACE ${LINKS_TABLE.name} SET fileId = ? WHERE fileId = ?`, [newId, fileId]],
      ]),
    );
  }

  async delete(fileIds: string[]): Promise<void> {
    await this.db.executeBatch(
      fileIds.flatMap((fileId): SQLiteDBStatement[] => [
        [`DELETE FROM ${LINKS_TABLE.name} WHERE fileId = ?`, [fileId]],
        [`DELETE FROM ${FILES_TABLE.name} WHERE fileId = ?`, [fileId]],
      ]),
    );
  }

  /** Those of an owner's files that nobody else uses. */
  async getUnshared(files: CoreFilepoolFileRecord[], link: CoreFileLink): Promise<CoreFilepoolFileRecord[]> {
    const links = await this.getLinks(files.map(({ fileId }) => fileId));
    const shared = new Set(
      links
        .filter(({ component, componentId }) => component !== link.component || componentId !== link.componentId)
        .map(({ fileId }) => fileId),
    );

    return files.filter(({ fileId }) => !shared.has(fileId));
  }

  /** Also from what has not arrived. */
  async unlink(link: CoreFileLink): Promise<void> {
    await this.db.deleteRecords(LINKS_TABLE.name, { ...link });
  }

  async clear(): Promise<void> {
    await this.db.executeBatch([[`DELETE FROM ${LINKS_TABLE.name}`], [`DELETE FROM ${FILES_TABLE.name}`]]);
  }

  private linkStatements(fileIds: string[], links: CoreFileLink[]): SQLiteDBStatement[] {
    return fileIds.flatMap((fileId) =>
      links.map((link) => this.db.getSqlInsertQuery(LINKS_TABLE.name, { fileId, ...link })),
    );
  }
}
