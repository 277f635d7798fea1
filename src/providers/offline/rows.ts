import type { SQLiteDB, SQLiteDBStatement } from '@classes/sqlitedb';

import { type CoreOfflineItem, type CoreOfflineProblem, parse, runningTime } from './item';
import { OFFLINE_TABLE, type OfflineRow } from './table';

/** The columns that are set by what the user does. The others are set while the work is sent. */
export type OfflineWork = Pick<OfflineRow, 'component' | 'syncid' | 'work' | 'files' | 'time' | 'callid' | 'version'> &
  Partial<Pick<OfflineRow, 'key' | 'base' | 'draft'>>;

const TABLE = OFFLINE_TABLE.name;
/** Makes a row the next version of its work. */
const NEXT_VERSION = `former = former || CASE WHEN tried THEN callid || ' ' ELSE '' END,
  tried = 0, problem = NULL, refused = 0, callid = ?`;

/** The site has all of the work. */
const ON_SITE = 'saved = 0 AND draft IS NULL';
const LAST_TURN = `(SELECT coalesce(max(turn), 0) FROM ${TABLE})`;
/** What a change starts from, unless the site has taken something that its form didn't know of. */
const NEWEST_BASE = 'CASE WHEN taken > ? THEN base ELSE coalesce(?, base) END';
/** A key, if no other row has it. */
const FREE_KEY = `CASE WHEN EXISTS (SELECT 1 FROM ${TABLE} WHERE component = ? AND key = ?) THEN NULL ELSE ? END`;

/** A place in the order in which work is sent. */
export type OfflinePlace = Pick<OfflineRow, 'id' | 'turn'>;

/**
 * The SQL statements for the offline work of one site. Each takes effect as a whole, whatever the user does at the same
 * time and whenever the application ends.
 */
export class OfflineRows {
  constructor(private readonly db: SQLiteDB) {}

  /** Gives rows in the order in which the work was begun. */
  get(conditions: Partial<OfflineRow>): Promise<OfflineRow[]> {
    return this.db.getRecords<OfflineRow>(TABLE, conditions, 'id');
  }

  /**
   * Gives saved work that waits, was refused, or was taken after a moment (by `runningTime`). The clock of this tab may have
   * stood still while the computer slept. What another tab seems to have sent in the future is as old as anything here.
   */
  getSaved(component: string, syncid: string | undefined, since: number): Promise<OfflineRow[]> {
    const now = runningTime();

    return this.find(
      component,
      syncid,
      'saved = 1 OR taken > ? AND taken <= ?',
      [Math.min(since, now), now],
      'saved, CASE WHEN saved THEN id ELSE taken END',
    );
  }

  getDrafts(component: string, syncid?: string): Promise<OfflineRow[]> {
    return this.find(component, syncid, 'draft IS NOT NULL');
  }

  /** The database leaves out what isn't meant: of what the site has there may be thousands of rows, with long texts. */
  private find(
    component: string,
    syncid: string | undefined,
    condition: string,
    values: unknown[] = [],
    order = 'id',
  ): Promise<OfflineRow[]> {
    return this.db.getRecordsSelect<OfflineRow>(
      TABLE,
      `component = ? AND removed = 0 AND (${condition})${syncid === undefined ? '' : ' AND syncid = ?'}`,
      [component, ...values, ...(syncid === undefined ? [] : [syncid])],
      order,
    );
  }

  /** Gives the next row to send with a sync id, after a given place in the order. */
  async getNext(component: string, syncid: string, behind: OfflinePlace): Promise<OfflineRow | undefined> {
    const [row] = await this.db.getRecordsSql<OfflineRow>(
      `SELECT * FROM ${TABLE} WHERE component = ? AND syncid = ? AND refused = 0 AND saved = 1
        AND (turn, id) > (?, ?) ORDER BY turn, id LIMIT 1`,
      [component, syncid, behind.turn, behind.id],
    );

    return row;
  }

  /** Gives the rows with something that the site doesn't have. */
  async getUnsent(): Promise<OfflineRow[]> {
    return this.db.getRecordsSelect<OfflineRow>(TABLE, `removed = 0 AND NOT (${ON_SITE})`, [], 'id');
  }

  /**
   * Gives texts with the files of the work that the site doesn't have, or has taken after a moment. Drafts are included, and
   * what a correction started from, which comes back when that is given up.
   */
  async getFiles(since: number): Promise<string[]> {
    const rows = await this.db.getRecordsSql<Pick<OfflineRow, 'files'>>(
      `SELECT files || coalesce(draft, '') || coalesce(base, '') AS files FROM ${TABLE} WHERE NOT (${ON_SITE}) OR taken > ?`,
      [since],
    );

    return rows.map(({ files }) => files);
  }

  /** Gives the groups of work that have something to send, beginning with the one that has waited longest. */
  getWaiting(): Promise<Pick<OfflineRow, 'component' | 'syncid'>[]> {
    return this.db.getRecordsSql(
      `SELECT component, syncid FROM ${TABLE} WHERE refused = 0 AND saved = 1
        GROUP BY component, syncid ORDER BY min(turn), min(id)`,
    );
  }

  /**
   * Stores a new row, in place of one with the same key.
   *
   * @param replaces Only this version, or none if it is empty. Any other stays, and nothing is stored.
   */
  async store(work: OfflineWork, replaces: string | null = null): Promise<void> {
    const { component, key } = work;
    const columns = Object.keys(work);

    await this.db.executeBatch([
      changed(work, 'component = ? AND key = ? AND callid = coalesce(?, callid)', [component, key, replaces]),
      [
        `INSERT INTO ${TABLE} (turn, ${columns}) SELECT ${LAST_TURN}, ${columns.map(() => '?')}
          WHERE NOT EXISTS (SELECT 1 FROM ${TABLE} WHERE component = ? AND key = ?)`,
        [...Object.values(work), component, key],
      ],
    ]);
  }

  /** Stores the draft of a row. */
  async changeDraft(
    draft: string,
    { component, key = null, time, base = null }: OfflineWork,
    id: number,
    knownAt?: number,
  ): Promise<boolean> {
    const sql = `UPDATE ${TABLE} SET draft = ?, unchanged = NULL,
      key = CASE WHEN ${ON_SITE} THEN ${FREE_KEY} ELSE key END,
      time = CASE WHEN saved THEN time ELSE ? END, base = CASE WHEN saved THEN base ELSE ${NEWEST_BASE} END
      WHERE id = ? AND removed = 0`;

    const values = [draft, component, key, key, time, lastKnown(knownAt), base, id];

    return !!(await this.db.execute(sql, values)).rowsAffected;
  }

  /**
   * Stores a draft as a new row. If another form has begun the same thing meanwhile, both drafts are kept. This is one
   * statement, because the page may close before it gets an answer.
   *
   * @returns The id of the row.
   */
  async beginDraft(draft: string, work: OfflineWork): Promise<number> {
    const { component, key = null, ...columns } = work;
    const { insertId } = await this.db.execute(
      `INSERT INTO ${TABLE} (turn, draft, saved, component, ${Object.keys(columns)}, key)
        SELECT ${LAST_TURN}, ?, 0, ?, ${Object.keys(columns).map(() => '?')}, ${FREE_KEY}`,
      [draft, component, ...Object.values(columns), component, key, key],
    );

    return insertId!;
  }

  /**
   * Deletes what nobody has changed since these times.
   *
   * @param now The time of the site. Drafts age from here: the device may have had any time when they were written.
   * @param drafts For drafts that were never saved.
   * @param sent For what the site has, by `runningTime`.
   */
  async forget(now: number, drafts: number, sent: number): Promise<void> {
    const sql = `DELETE FROM ${TABLE}
      WHERE saved = 0 AND CASE WHEN draft IS NULL THEN coalesce(taken, 0) < ? ELSE unchanged < ? END`;
    await this.db.executeBatch([
      [`UPDATE ${TABLE} SET unchanged = ? WHERE draft IS NOT NULL AND unchanged IS NULL`, [now]],
      [sql, [sent, drafts]],
      // Earlier versions kept changes of what the site has under the key of new things.
      [`UPDATE ${TABLE} SET key = NULL WHERE earlier IS NOT NULL AND key LIKE 'new %'`],
    ]);
  }

  /** Deletes the draft of a row. Work that was saved before stays. */
  async discardDraft(id: number): Promise<void> {
    await this.db.executeBatch([
      [`DELETE FROM ${TABLE} WHERE id = ? AND saved = 0 AND earlier IS NULL`, [id]],
      [`UPDATE ${TABLE} SET draft = NULL, key = CASE WHEN saved THEN key END WHERE id = ?`, [id]],
    ]);
  }

  /** Stores work that was brought into a new format. */
  async keepConverted(row: OfflineRow, { work, base }: CoreOfflineItem, version: number): Promise<void> {
    // A draft knows its own version.
    const converted = { work: JSON.stringify(work), base: base ? JSON.stringify(base) : null, version };
    await this.db.updateRecords(TABLE, converted, { callid: row.callid });
    Object.assign(row, converted);
  }

  /** Stores what is being sent to the site, so that it is known later, whatever the user changes meanwhile. */
  async keepSent(id: number, sent: object): Promise<void> {
    await this.db.updateRecords(TABLE, { sent: JSON.stringify(sent) }, { id });
  }

  /** Replaces the saved files, unless the user is changing the work again: that draft was made from these files. */
  async showFiles(callid: string, files: object[], base: object): Promise<void> {
    const values = { files: JSON.stringify(files), base: JSON.stringify(base) };
    await this.db.updateRecords(TABLE, values, { callid, draft: null });
  }

  /**
   * @param replaces The version that was changed. If a newer one was saved by now, that stays.
   * @returns False when there is no such row any more, or a newer version.
   */
  async change(id: number, work: OfflineWork, knownAt?: number, replaces: string | null = null): Promise<boolean> {
    const isNewer = '(saved = 1 OR earlier IS NOT NULL) AND removed = 0 AND callid != coalesce(?, callid)';
    const [sql, params] = changed(work, `id = ? AND NOT (${isNewer})`, [id, replaces], knownAt);

    return !!(await this.db.execute(sql, params)).rowsAffected;
  }

  /** @returns False when the user has changed the work or withdrawn it, so that this version must not be sent. */
  async markAsTried(callid: string): Promise<boolean> {
    const sql = `UPDATE ${TABLE} SET tried = 1 WHERE callid = ? AND saved = 1`;

    return !!(await this.db.execute(sql, [callid])).rowsAffected;
  }

  /** The site doesn't have an older version, and won't take it any more. */
  async forgetFormerCall(id: number, callid: string): Promise<void> {
    await this.db.executeBatch([settled(id, callid)]);
  }

  /** The site has an older version. */
  async keepFormerAnswer(id: number, callid: string, answer: string, base?: object): Promise<void> {
    await this.db.executeBatch([taken(id, callid, base), settled(id, callid, answer)]);
  }

  /** The site has taken this version. The next work with the same key is a new row, unless somebody is writing on. */
  async markAsTaken({ id, callid }: OfflineRow, answer: string, base?: object): Promise<void> {
    const sql = `UPDATE ${TABLE} SET saved = 0, tried = 0, problem = NULL, refused = 0, sent = NULL, earlier = ?,
      key = CASE WHEN draft IS NULL THEN NULL ELSE key END WHERE callid = ? AND saved = 1`;
    await this.db.executeBatch([taken(id, callid, base), [sql, [answer, callid]], settled(id, callid, answer)]);
  }

  /**
   * Stores why the site hasn't taken the work. The version still counts as tried, because an earlier call may arrive
   * late.
   */
  async keepProblem(callid: string, problem: Partial<CoreOfflineProblem>, isRefused: boolean): Promise<void> {
    const values = {
      problem: JSON.stringify(problem),
      refused: isRefused,
      told: true,
      ...(problem.theirs && { taken: runningTime() }),
    };
    // Another tab of the browser may have sent it meanwhile.
    await this.db.updateRecords(TABLE, values, { callid, saved: 1 });
  }

  /** Its user has to be told of the refusal, who may be somewhere else now. */
  async markAsUntold(callid: string): Promise<void> {
    await this.db.updateRecords(TABLE, { told: false }, { callid });
  }

  /** @returns False when there is nothing to tell any more. */
  async markAsTold(id: number): Promise<boolean> {
    const sql = `UPDATE ${TABLE} SET told = 1 WHERE id = ? AND refused = 1 AND told = 0`;

    return !!(await this.db.execute(sql, [id])).rowsAffected;
  }

  async keepArea(callid: string, area: string | null): Promise<void> {
    await this.db.updateRecords(TABLE, { area }, { callid });
  }

  /** The work is tried again. What others have changed on the site stays known, in case the user gives up instead. */
  async forgetProblem(id: number): Promise<void> {
    const [row] = await this.get({ id });
    const { theirs }: Partial<CoreOfflineProblem> = parse(row?.problem ?? null) ?? {};
    await this.db.updateRecords(TABLE, { problem: theirs ? JSON.stringify({ theirs }) : null, refused: 0 }, { id });
  }

  /**
   * Withdraws work. If the site may have it, the row stays, hidden, until the work was withdrawn on the site, too. If
   * the application ends between the two steps, the second is done with the next sending.
   *
   * @param alsoOnSite Also when the site has all of it.
   * @returns False when the site has all of it, or there is no such row.
   */
  async remove(id: number, alsoOnSite: boolean): Promise<boolean> {
    const sql = `UPDATE ${TABLE} SET removed = 1, saved = 1, draft = NULL, ${NEXT_VERSION}
      WHERE id = ? AND (? OR NOT (${ON_SITE}))`;
    if (!(await this.db.execute(sql, [crypto.randomUUID(), id, alsoOnSite])).rowsAffected) {
      return false;
    }
    await this.db.execute(`DELETE FROM ${TABLE} WHERE id = ? AND former = '' AND earlier IS NULL`, [id]);

    return true;
  }

  /**
   * Gives up a version that waits or was refused. If the site has an earlier one, the row stands for that again.
   *
   * @returns False when the user has changed the work meanwhile, or the site has it.
   */
  async giveUp({ callid, earlier, base, draft }: OfflineRow): Promise<boolean> {
    const { work, files = [] }: Partial<CoreOfflineItem> = parse(base) ?? {};
    if (earlier === null || !work) {
      return this.delete(callid);
    }
    // What may have reached the site is set back there, too.
    const isTried = "refused = 0 AND (tried = 1 OR former != '')";
    const sql = `UPDATE ${TABLE} SET saved = ${isTried}, key = CASE WHEN ${isTried} OR draft IS NOT NULL THEN key END,
      draft = ?, work = ?, files = ?, ${NEXT_VERSION} WHERE callid = ? AND saved = 1`;
    const next = crypto.randomUUID();
    const values = [goOn(draft, next), JSON.stringify(work), JSON.stringify(files), next, callid];

    return !!(await this.db.execute(sql, values)).rowsAffected;
  }

  /**
   * Deletes a version that won't be sent any more.
   *
   * @returns False when the user has changed the work meanwhile, or the site has it.
   */
  async delete(callid: string): Promise<boolean> {
    return !!(await this.db.execute(`DELETE FROM ${TABLE} WHERE callid = ? AND saved = 1`, [callid])).rowsAffected;
  }
}

/** Nothing, which is never earlier, for a change that no form has made. Converted times lose fractions of a millisecond. */
function lastKnown(knownAt?: number): number | null {
  return knownAt === undefined ? null : runningTime(knownAt) + 1;
}

/** Lets what is being written go on from a version that its user has made without the form. */
export function goOn(draft: string | null | undefined, callid: string): string | null {
  return draft ? JSON.stringify({ ...parse(draft), replaces: callid }) : null;
}

function changed(
  { syncid, key = null, work, files, time, callid, base = null, version, draft = null }: OfflineWork,
  where: string,
  values: unknown[],
  knownAt?: number,
): SQLiteDBStatement {
  return [
    `UPDATE ${TABLE} SET syncid = ?, key = CASE WHEN saved THEN key ELSE ? END,
      turn = CASE WHEN ? IS NULL THEN turn ELSE ${LAST_TURN} + 1 END, work = ?, files = ?, time = ?,
      base = ${NEWEST_BASE}, version = ?, draft = ?, saved = 1, removed = 0, ${NEXT_VERSION} WHERE ${where}`,
    [syncid, key, key, work, files, time, lastKnown(knownAt), base, version, draft, callid, ...values],
  ];
}

/**
 * The site has taken the work with its files, so further changes start from there. Another tab of the browser may hear of
 * it late, when there is something newer.
 */
function taken(id: number, callid: string, base?: object): SQLiteDBStatement {
  const sql = `UPDATE ${TABLE} SET area = NULL, taken = ?, base = coalesce(?, base)
    WHERE id = ? AND (callid = ? AND saved = 1 OR instr(former, ?))`;

  return [sql, [runningTime(), base ? JSON.stringify(base) : null, id, callid, callid]];
}

function settled(id: number, callid: string, answer?: string): SQLiteDBStatement {
  return [
    `UPDATE ${TABLE} SET former = replace(former, ?, ''), earlier = coalesce(?, earlier) WHERE id = ? AND instr(former, ?)`,
    [`${callid} `, answer, id, `${callid} `],
  ];
}
