import type { CoreSiteTableSchema } from '../sites';

/** Work of all features that a site doesn't have yet. */
export const OFFLINE_TABLE: CoreSiteTableSchema = {
  name: 'offline_work',
  columns: [
    // Never used again: other work may name it.
    { name: 'id', type: 'INTEGER', primaryKey: true, autoIncrement: true },
    { name: 'component', type: 'TEXT', notNull: true },
    { name: 'syncid', type: 'TEXT', notNull: true },
    { name: 'key', type: 'TEXT' },
    { name: 'work', type: 'TEXT', notNull: true },
    { name: 'files', type: 'TEXT', notNull: true },
    // How far they have come on their way to the site.
    { name: 'area', type: 'TEXT' },
    // When it was last changed, in milliseconds.
    { name: 'time', type: 'INTEGER', notNull: true },
    // The site knows each version of the work by an id of its own.
    { name: 'callid', type: 'TEXT', notNull: true },
    // This version may have reached the site.
    { name: 'tried', type: 'INTEGER', notNull: true, default: 0 },
    // Ids of older versions that may have reached it, each with a space behind it.
    { name: 'former', type: 'TEXT', notNull: true, default: "''" },
    // What the site answered to those that did.
    { name: 'earlier', type: 'TEXT' },
    // What has to reach the site before, and what the site answered to it.
    { name: 'parent', type: 'INTEGER' },
    { name: 'parentanswer', type: 'TEXT' },
    // Why the site didn't take it, and whether that is its last word.
    { name: 'problem', type: 'TEXT' },
    { name: 'refused', type: 'INTEGER', notNull: true, default: 0 },
    // The user has taken it back, but it may have reached the site.
    { name: 'removed', type: 'INTEGER', notNull: true, default: 0 },
    // `work` is to reach the site. What is being written for the first time, or again after the site got it, isn't yet.
    { name: 'saved', type: 'INTEGER', notNull: true, default: 1 },
    // What its writer is making of it, until that is saved in its turn.
    { name: 'draft', type: 'TEXT' },
    // The values from which it was made, so that nothing newer is overwritten.
    { name: 'base', type: 'TEXT' },
    // What the site got last, or may have got. Once that is certain, the next version was made from it.
    { name: 'sent', type: 'TEXT' },
    // The feature's `version` at the time: an update may have changed what `work` looks like.
    { name: 'version', type: 'INTEGER', notNull: true, default: 1 },
    // What has a key goes to the end with each change: it counts after what was done since. Ids decide within one turn.
    { name: 'turn', type: 'INTEGER', notNull: true, default: 0 },
  ],
  uniqueKeys: [['component', 'key']],
  indexes: [['component', 'syncid', 'turn'], ['callid'], ['parent'], ['turn']],
};

export interface OfflineRow {
  id: number;
  component: string;
  syncid: string;
  key: string | null;
  work: string;
  files: string;
  area: string | null;
  time: number;
  callid: string;
  tried: number;
  former: string;
  earlier: string | null;
  parent: number | null;
  parentanswer: string | null;
  problem: string | null;
  refused: number;
  removed: number;
  saved: number;
  draft: string | null;
  base: string | null;
  sent: string | null;
  version: number;
  turn: number;
}
