import type { CoreDbTableSchema } from '@classes/sqlitedb';

/** What the plugins of the site had to say last time; no row until it has answered. */
export const SITE_PLUGINS_TABLE: CoreDbTableSchema = {
  name: 'site_plugins',
  columns: [
    { name: 'id', type: 'INTEGER', primaryKey: true },
    { name: 'data', type: 'TEXT' },
  ],
};

export interface SitePluginsRow {
  id: number;
  data: string;
}
