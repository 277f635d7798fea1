import { CoreNetworkError, isRefusal } from './errors';
import type { CoreSiteClock } from './site-clock';
import type { CoreDbTableSchema, SQLiteDB } from './sqlitedb';

/**
 * How long an answer counts as current where the request doesn't say it, in milliseconds: for as long as the parts of one
 * screen take to ask for the same.
 */
export const USUAL_FREQUENCY = 3000;

/** By how much the clock may be corrected between two answers, in milliseconds. */
const TOLERANCE = 5000;

/** How a request is answered. Flags may be given as 1 and 0, as templates of sites write them; they are on by default. */
export interface CoreSiteWSPreSets {
  /** Groups answers for scripts of a site. The application's own code marks answers stale by function. */
  cacheKey?: string;
  /** How old an answer may be that counts as current, in milliseconds: see `CoreSite.FREQUENCY_ALWAYS`. */
  updateFrequency?: number;
  /** Answers also count as current when the site was asked for them since then, by `performance.now()`. */
  since?: number;
  getFromCache?: boolean | number;
  saveToCache?: boolean | number;
  /**
   * An old answer is given at once, and the site is asked in the background. `onNewer` is called when the site's answer
   * is another one, which is stored by then, or when the site now refuses to answer. A loader passes it to whatever its
   * screen reads.
   */
  onNewer?: () => void;
  /**
   * A stored answer is given however old it is, and the site is only asked when there is none. This is for comparing
   * with what the user has seen and for naming unsent work, not for what a screen shows or for deciding what a user may
   * do.
   */
  lastKnown?: boolean;
  /**
   * The request is for the first `count` rows of a list, and the latest stored answer with more of them is given. The site
   * isn't asked.
   */
  findsLonger?: boolean;
  /**
   * An old answer is given when the site can't be reached. It never takes the place of a refusal, which is an answer,
   * too.
   */
  emergencyCache?: boolean | number;
  /**
   * Called when the answer is a stored one.
   *
   * @param askedAt When the site was asked for it, by `performance.now()`; 0 when that was before this start of the
   * application.
   */
  onStored?: (isCurrent: boolean, askedAt: number) => void;
  /** Further parameters, such as a password, that must not be stored with the answer. */
  unstored?: object;
  /** How long to wait for the site, in milliseconds. */
  timeout?: number;
}

export const WS_CACHE_TABLE: CoreDbTableSchema = {
  name: 'wscache',
  columns: [
    { name: 'id', type: 'TEXT', primaryKey: true },
    { name: 'data', type: 'TEXT' },
    { name: 'key', type: 'TEXT' },
    { name: 'expirationTime', type: 'INTEGER' },
  ],
};

/**
 * Chooses stored answers by their request, and by the answer itself where the request doesn't tell.
 *
 * @returns Nothing when the answer is needed to decide, and wasn't given.
 */
export type CoreAnswerFilter = (name: string, request: any, answer?: unknown) => boolean | undefined;

/** How many answers are read from the database at a time. */
const AT_ONCE = 100;

interface CachedAnswer {
  data: any;
  isCurrent: boolean;
}

/** A request whose answer has not come yet. */
interface Call {
  name: string;
  id: string;
  preSets: CoreSiteWSPreSets;
  answer?: Promise<unknown>;
  /** A newer answer has been stored, so this one must not replace it. */
  isOvertaken?: boolean;
  /** The site may have answered before the change that made such answers stale. */
  isStale?: boolean;
  /** Such a change was made to the stored answer, so this one must not replace it. */
  isAmended?: boolean;
  /** It is the second try, because the first answer may have lacked such a change. */
  isRepeated?: boolean;
  /** What was deleted while the site was being asked. */
  deleted?: CoreAnswerFilter[];
}

/** What a site has answered, in the database of the account. */
export class CoreSiteCache {
  /** Requests that are under way, in the order in which they were sent. */
  private readonly calls = new Set<Call>();
  /** When the site was asked for each stored answer, by its id and `performance.now()`. */
  private readonly askedAt = new Map<string, number>();

  constructor(
    private readonly db: SQLiteDB,
    private readonly clock: CoreSiteClock,
  ) {}

  /** @param ask Sends the request to the site. */
  async read(name: string, params: object, preSets: CoreSiteWSPreSets, ask: () => Promise<unknown>): Promise<any> {
    const id = (preSets.findsLonger && (await this.findLonger(name, params))) || requestId(name, params);
    const takesStored = isOn(preSets.getFromCache);
    const cached = takesStored ? await this.find(id, preSets) : undefined;

    if (cached && (cached.isCurrent || preSets.onNewer || preSets.lastKnown)) {
      preSets.onStored?.(cached.isCurrent, this.askedAt.get(id) ?? 0);
      if (preSets.onNewer && !cached.isCurrent) {
        void this.askForNewer(name, params, preSets, ask, JSON.stringify(cached.data));
      }

      return cached.data;
    }
    if (preSets.findsLonger) {
      throw new CoreNetworkError('');
    }

    try {
      return await (takesStored
        ? this.joinCall({ name, id, preSets }, ask)
        : this.startCall({ name, id, preSets }, ask));
    } catch (error) {
      const old = isOn(preSets.emergencyCache) && !isRefusal(error) ? await this.find(id) : undefined;
      if (!old) {
        throw error;
      }
      preSets.onStored?.(false, this.askedAt.get(id) ?? 0);

      return old.data;
    }
  }

  /**
   * Marks the answers of a function stale. They stay, for the time when the site can't be reached.
   *
   * @param params Only the answers to requests that had these parameters, whatever others they had.
   */
  async invalidate(name: string, params: object = {}): Promise<void> {
    this.calls.forEach((call) => (call.isStale ||= call.name === name && hasParams(call, params)));

    await this.db.executeBatch(
      (await this.findIds(name, params)).map((id) => [
        `UPDATE ${WS_CACHE_TABLE.name} SET expirationTime = 0 WHERE id = ? AND expirationTime > 0`,
        [id],
      ]),
    );
  }

  invalidateAll(): Promise<void> {
    return this.markStale(() => true);
  }

  /** @param key The `cacheKey` of the requests. */
  invalidateKey(key: string): Promise<void> {
    return this.markStale(({ cacheKey }) => cacheKey === key, 'key = ?', [key]);
  }

  /** @param prefix What the `cacheKey` of the requests begins with. */
  invalidateKeysStartingWith(prefix: string): Promise<void> {
    return this.markStale(({ cacheKey }) => !!cacheKey?.startsWith(prefix), 'substr(key, 1, length(?)) = ?', [
      prefix,
      prefix,
    ]);
  }

  /**
   * Changes stored answers. The site may have answered a request that is under way before it knew of the change, so it is
   * asked once more.
   *
   * @param params Only answers to requests that had these parameters, whatever others they had.
   */
  async amend(name: string, params: object, change: (answer: any, request: any) => void): Promise<void> {
    const ids = await this.findIds(name, params);
    this.calls.forEach((call) => {
      if (call.name === name && hasParams(call, params)) {
        call.isStale = true;
        // Where no older answer was there to be changed, the new one is shown all the same.
        call.isAmended ||= ids.includes(call.id);
      }
    });
    for (const id of ids) {
      const cached = await this.find(id);
      if (cached) {
        change(cached.data, JSON.parse(id.slice(name.length + 1)));
        await this.db.updateRecords(WS_CACHE_TABLE.name, { data: JSON.stringify(cached.data) }, { id });
      }
    }
  }

  /** Stores an answer that has come together with others. */
  async store(name: string, params: object, answer: unknown): Promise<void> {
    const id = requestId(name, params);
    this.calls.forEach((call) => (call.isOvertaken ||= call.id === id));
    await this.db
      .insertRecord(WS_CACHE_TABLE.name, {
        id,
        data: JSON.stringify(answer),
        expirationTime: this.clock.now() + USUAL_FREQUENCY,
      })
      // A full disk must not take away an answer that has arrived.
      .catch(() => undefined);
  }

  /** Deletes stored answers. Those that are under way won't be stored. */
  async delete(isMeant: CoreAnswerFilter): Promise<void> {
    this.calls.forEach((call) => (call.deleted = [...(call.deleted ?? []), isMeant]));
    const rows = await this.db.getRecordsSelect<{ id: string }>(WS_CACHE_TABLE.name, '', [], '', 'id');
    const found: string[] = [];
    const unclear: string[] = [];
    for (const { id } of rows) {
      const verdict = isMeant(...requestOf(id));
      if (verdict !== false) {
        (verdict ? found : unclear).push(id);
      }
    }
    for (let from = 0; from < unclear.length; from += AT_ONCE) {
      const ids = unclear.slice(from, from + AT_ONCE);
      const answers = await this.db.getRecordsList<{ id: string; data: string }>(WS_CACHE_TABLE.name, 'id', ids);
      found.push(
        ...answers.filter(({ id, data }) => isMeant(...requestOf(id), JSON.parse(data) ?? {})).map(({ id }) => id),
      );
    }
    await this.db.executeBatch(found.map((id) => [`DELETE FROM ${WS_CACHE_TABLE.name} WHERE id = ?`, [id]]));
  }

  private async findIds(name: string, params: object): Promise<string[]> {
    const rows = await this.findRows<{ id: string }>(name, 'id');

    return rows.map(({ id }) => id).filter((id) => hasParams({ name, id }, params));
  }

  private async findLonger(name: string, params: { count?: number }): Promise<string | undefined> {
    const { count = Infinity } = params;

    return (await this.findIds(name, {})).find((id) => {
      const [, request] = requestOf(id);

      // A filter that was not asked for now makes it another list.
      return request.count > count && requestId(name, { ...request, count }) === requestId(name, params);
    });
  }

  async get(name: string, params: object): Promise<any> {
    return (await this.find(requestId(name, params)))?.data;
  }

  async getAll(name: string): Promise<any[]> {
    return (await this.findRows<{ data: string }>(name, 'data')).map(({ data }) => JSON.parse(data));
  }

  /**
   * Finds the rows whose ids begin with the name and a colon: they sort between these two values. The latest answer comes
   * first.
   */
  private findRows<Row>(name: string, field: string): Promise<Row[]> {
    const range = [`${name}:`, `${name};`];

    return this.db.getRecordsSelect<Row>(WS_CACHE_TABLE.name, 'id > ? AND id < ?', range, 'rowid DESC', field);
  }

  private async markStale(
    isMeant: (preSets: CoreSiteWSPreSets) => boolean,
    where = '',
    whereParams: unknown[] = [],
  ): Promise<void> {
    this.calls.forEach((call) => (call.isStale ||= isMeant(call.preSets)));
    await this.db.updateRecordsWhere(WS_CACHE_TABLE.name, { expirationTime: 0 }, where, whereParams);
  }

  /**
   * Screens that open together ask for the same things, so they share a request. Each gets a copy, because it may change
   * its answer.
   */
  private async joinCall(call: Call, ask: () => Promise<unknown>): Promise<unknown> {
    const other = this.findCall(call.id, call.preSets);

    return other ? structuredClone(await other.answer) : this.startCall(call, ask);
  }

  private startCall(call: Call, ask: () => Promise<unknown>): Promise<unknown> {
    this.calls.add(call);
    call.answer = this.fetch(call, ask).finally(() => this.calls.delete(call));

    return call.answer;
  }

  private async fetch(call: Call, ask: () => Promise<unknown>): Promise<unknown> {
    const { id, preSets } = call;
    const askedAt = performance.now();
    const answer = await ask().catch(async (error) => {
      // Without a connection, a stored answer would show what the site now refuses to show. A wrong password is no such
      // refusal.
      if (isRefusal(error) && !preSets.unstored && !call.isOvertaken && !call.isAmended) {
        await this.db.deleteRecords(WS_CACHE_TABLE.name, { id }).catch(() => undefined);
      }
      throw error;
    });
    const isDeleted = call.deleted?.some(
      (isMeant) => isMeant(...requestOf(id)) ?? isMeant(...requestOf(id), answer ?? {}),
    );
    if (!isOn(preSets.saveToCache) || isDeleted) {
      return answer;
    }
    if (call.isAmended && !call.isOvertaken && !call.isRepeated) {
      // Neither this answer nor the changed one may have all that is new. Further changes don't keep anybody waiting.
      return this.joinCall({ name: call.name, id, preSets, isRepeated: true }, ask);
    }
    if (call.isOvertaken || call.isAmended) {
      // A screen that has asked twice must end with the newer answer.
      const stored = await this.find(id);
      if (!call.isOvertaken) {
        preSets.onStored?.(false, this.askedAt.get(id) ?? 0);
      }

      return stored?.data ?? answer;
    }
    this.overtakeOlder(call);
    await this.db
      .insertRecord(WS_CACHE_TABLE.name, {
        id,
        data: JSON.stringify(answer),
        key: preSets.cacheKey,
        expirationTime: call.isStale ? 0 : this.clock.now() + (preSets.updateFrequency ?? USUAL_FREQUENCY),
      })
      .then(
        () => this.askedAt.set(id, askedAt),
        // A full disk must not take away an answer that has arrived.
        () => undefined,
      );

    return answer;
  }

  private async askForNewer(
    name: string,
    params: object,
    preSets: CoreSiteWSPreSets,
    ask: () => Promise<unknown>,
    old: string,
  ): Promise<void> {
    const { onNewer, ...strict } = preSets;
    const isSame = await this.read(name, params, strict, ask).then(
      (answer) => JSON.stringify(answer) === old,
      (error) => !isRefusal(error),
    );
    if (!isSame) {
      onNewer!();
    }
  }

  /** Finds a request that can serve for a new one: it waits as long, and its answer is stored if that is wanted. */
  private findCall(id: string, { saveToCache, timeout }: CoreSiteWSPreSets): Call | undefined {
    return [...this.calls].find(
      ({ id: other, isStale, preSets }) =>
        other === id && !isStale && preSets.timeout === timeout && (isOn(preSets.saveToCache) || !isOn(saveToCache)),
    );
  }

  private overtakeOlder(call: Call): void {
    for (const other of this.calls) {
      if (other === call) {
        return;
      }
      other.isOvertaken ||= other.id === call.id;
    }
  }

  private async find(
    id: string,
    { updateFrequency = USUAL_FREQUENCY, since = Infinity }: CoreSiteWSPreSets = {},
  ): Promise<CachedAnswer | undefined> {
    const [row] = await this.db
      .getRecords<{ data: string; expirationTime: number }>(WS_CACHE_TABLE.name, { id })
      .catch(() => []);

    // An expiry time that is too far ahead was written when the clock was wrong.
    const timeLeft = row && row.expirationTime - this.clock.now();
    const isNew = timeLeft > 0 && timeLeft <= updateFrequency + TOLERANCE;
    const isStale = !row?.expirationTime;

    return (
      row && {
        data: JSON.parse(row.data),
        isCurrent: isNew || (!isStale && (this.askedAt.get(id) ?? -Infinity) >= since),
      }
    );
  }
}

/** Flags count as on unless they are switched off. */
function isOn(flag: boolean | number | undefined): boolean {
  return flag === undefined || !!Number(flag);
}

/** Gives the same id for the same function and parameters, whatever the order of the parameters. */
function requestId(name: string, params: object): string {
  return `${name}:${inOrder(params)}`;
}

function requestOf(id: string): [name: string, params: any] {
  const end = id.indexOf(':');

  return end < 0 ? [id, {}] : [id.slice(0, end), JSON.parse(id.slice(end + 1))];
}

function hasParams({ name, id }: { name: string; id: string }, params: object): boolean {
  const wanted = Object.entries(params).filter(([, value]) => value !== undefined);
  const given = wanted.length ? JSON.parse(id.slice(name.length + 1)) : {};

  return wanted.every(([param, value]) => inOrder(given[param]) === inOrder(value));
}

/** As JSON, with the fields of every record in the same order. */
function inOrder(value: unknown): string {
  return JSON.stringify(value, (_, part) =>
    part && typeof part === 'object' && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1)))
      : part,
  );
}
