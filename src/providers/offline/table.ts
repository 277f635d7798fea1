import type { CoreSiteTableSchema } from '../sites';

/**
 * The user's work of all features. Each row is one piece of work, which the user may change at any time. Each time it is
 * saved it becomes a new "version" with a `callid` of its own. (Only the column `version` means something else: the
 * format in which the work is stored.)
 *
 * Saved work waits for the site (`saved`), and what is being written has a `draft`. A row with neither is on the site. It
 * stays for a month, so that whoever changes the work once more changes the same row, and screens that show an older answer
 * of the site can add it.
 *
 * Devices have tables with these names, so the columns can't be renamed.
 */
export const OFFLINE_TABLE: CoreSiteTableSchema = {
  name: 'offline_work',
  columns: [
    // What it is. An id is never used again, because forms may still know it.
    { name: 'id', type: 'INTEGER', primaryKey: true, autoIncrement: true },
    { name: 'component', type: 'TEXT', notNull: true },
    { name: 'syncid', type: 'TEXT', notNull: true },
    { name: 'key', type: 'TEXT' },
    { name: 'work', type: 'TEXT', notNull: true },
    { name: 'files', type: 'TEXT', notNull: true },
    // The upload areas of the files, with how much of them the site has.
    { name: 'area', type: 'TEXT' },
    // When it was last changed, in milliseconds.
    { name: 'time', type: 'INTEGER', notNull: true },

    // The version that is to be sent: the id by which the site recognises its call when that is repeated.
    { name: 'callid', type: 'TEXT', notNull: true },
    // Whether it may have reached the site.
    { name: 'tried', type: 'INTEGER', notNull: true, default: 0 },

    // Older versions that may have reached the site, because no answer came: their call ids, each with a space behind it.
    // The site is asked about them before anything else is sent.
    { name: 'former', type: 'TEXT', notNull: true, default: "''" },
    // The site's answer to the newest version that it has. With it the work is sent as a change of that.
    { name: 'earlier', type: 'TEXT' },

    // When the site last took a version, or said what others have made of the same, in milliseconds by the clock of
    // `runningTime`.
    { name: 'taken', type: 'INTEGER' },

    // Why the site didn't take it, and whether that is its last word.
    { name: 'problem', type: 'TEXT' },
    { name: 'refused', type: 'INTEGER', notNull: true, default: 0 },
    // Its user knows that it was refused, or needn't be told.
    { name: 'told', type: 'INTEGER', notNull: true, default: 1 },
    // The user has withdrawn it, but the site may have it.
    { name: 'removed', type: 'INTEGER', notNull: true, default: 0 },

    // Whether `work` is to reach the site. What is being written for the first time isn't yet, nor is what the site has.
    { name: 'saved', type: 'INTEGER', notNull: true, default: 1 },
    // What its writer is making of it, until that is saved in its turn.
    { name: 'draft', type: 'TEXT' },
    // Since when the draft has been as it is, as far as the site has told the time since.
    { name: 'unchanged', type: 'INTEGER' },

    // What stood on the site when the user began to change it, so that nothing newer is overwritten.
    { name: 'base', type: 'TEXT' },
    // The work of the last call, with its files and its `base`. When it turns out that this call has reached the site, it
    // becomes the `base` of the next version.
    { name: 'sent', type: 'TEXT' },

    // The format in which the work is stored: the `version` that its `…OfflineProvider` had then.
    { name: 'version', type: 'INTEGER', notNull: true, default: 1 },
    // The order of sending. What has a key goes to the end with each change: it counts after what was done since. Ids
    // decide within one turn.
    { name: 'turn', type: 'INTEGER', notNull: true, default: 0 },
  ],
  uniqueKeys: [['component', 'key']],
  indexes: [['component', 'syncid', 'saved', 'turn'], ['callid'], ['turn']],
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
  taken: number | null;
  problem: string | null;
  refused: number;
  told: number;
  removed: number;
  saved: number;
  draft: string | null;
  unchanged: number | null;
  base: string | null;
  sent: string | null;
  version: number;
  turn: number;
}
