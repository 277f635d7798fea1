import type { CoreSiteTableSchema } from '@providers/sites';

/** Names and pictures of users whose profiles were seen, for when there is no connection. */
export const USERS_TABLE: CoreSiteTableSchema = {
  canBeCleared: true,
  name: 'users',
  columns: [
    { name: 'id', type: 'INTEGER', primaryKey: true },
    { name: 'fullname', type: 'TEXT' },
    { name: 'profileimageurl', type: 'TEXT' },
  ],
};
