import type { CoreDbTableSchema } from '@classes/sqlitedb';

/** Downloads that wait or run, of all sites. In the application's own database, so that they go on after a restart. */
export const QUEUE_TABLE: CoreDbTableSchema = {
  name: 'filepool_files_queue',
  columns: [
    { name: 'siteId', type: 'TEXT' },
    { name: 'fileId', type: 'TEXT' },
    { name: 'url', type: 'TEXT' },
    { name: 'links', type: 'TEXT' },
    { name: 'isexternalfile', type: 'INTEGER' },
    { name: 'added', type: 'INTEGER' },
    { name: 'priority', type: 'INTEGER' },
    { name: 'revision', type: 'TEXT' },
    { name: 'timemodified', type: 'INTEGER' },
    { name: 'path', type: 'TEXT' },
    { name: 'maxsize', type: 'INTEGER' },
    { name: 'force', type: 'INTEGER' },
  ],
  primaryKeys: ['siteId', 'fileId'],
};

export const FILES_TABLE: CoreDbTableSchema = {
  name: 'filepool_files',
  columns: [
    { name: 'fileId', type: 'TEXT', primaryKey: true },
    { name: 'url', type: 'TEXT' },
    { name: 'path', type: 'TEXT' },
    { name: 'downloadTime', type: 'INTEGER' },
    { name: 'stale', type: 'INTEGER' },
    { name: 'isexternalfile', type: 'INTEGER' },
    { name: 'revision', type: 'TEXT' },
    { name: 'timemodified', type: 'INTEGER' },
    { name: 'size', type: 'INTEGER' },
    { name: 'mimetype', type: 'TEXT' },
    { name: 'tag', type: 'TEXT' },
  ],
};

export const LINKS_TABLE: CoreDbTableSchema = {
  name: 'filepool_files_links',
  columns: [
    { name: 'fileId', type: 'TEXT' },
    { name: 'component', type: 'TEXT' },
    { name: 'componentId', type: 'TEXT' },
  ],
  primaryKeys: ['fileId', 'component', 'componentId'],
};

export const PACKAGES_TABLE: CoreDbTableSchema = {
  name: 'filepool_packages',
  columns: [
    { name: 'component', type: 'TEXT' },
    { name: 'componentId', type: 'TEXT' },
    { name: 'status', type: 'TEXT' },
    { name: 'previous', type: 'TEXT' },
    { name: 'downloadTime', type: 'INTEGER' },
    { name: 'previousDownloadTime', type: 'INTEGER' },
    { name: 'extra', type: 'TEXT' },
  ],
  primaryKeys: ['component', 'componentId'],
};
