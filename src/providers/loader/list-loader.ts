import { isRefusal } from '@classes/errors';
import type { CoreSiteWSPreSets } from '@classes/site';

import { type CoreLoad, CoreLoader, type CoreLoaderOptions } from './loader';

/** Which rows of the site's list are wanted. Some functions of the site count in rows, others in pages. */
export interface CoreListWindow {
  /** How many rows come before the wanted ones. */
  from: number;
  count: number;
  /** The same as a page, counted from 0, of `count` rows each. */
  page: number;
}

export interface CoreListPart<T> {
  /** All rows that the site has given, in its order. A screen that shows only some of them filters them later. */
  items: T[];
  /** Whether the site has more rows after these, which may be fewer than were asked for. */
  canLoadMore: boolean;
  /** How many rows the site has, where it says so. */
  total?: number;
}

/** How often a page is asked for when the list is read again meanwhile, and may go on otherwise. */
const MOST_TRIES = 3;
const LONGER: CoreSiteWSPreSets = { lastKnown: true, findsLonger: true };

type CoreListLoad<Choices> = CoreLoad<Choices> & CoreListWindow;

export interface CoreListLoaderOptions<
  T,
  Part extends CoreListPart<T> = CoreListPart<T>,
  Choices = unknown,
  Answer extends CoreListPart<T> = Part,
> extends Omit<CoreLoaderOptions<Part, Choices, Answer, CoreListLoad<Choices>>, 'isEmpty'> {
  /** Gives what identifies a row. */
  id(item: T): unknown;
  pageSize: number;
}

/**
 * Loads a list page by page:
 *
 *     readonly participants = new CoreListLoader<CoreUserRecord>({
 *       fetch: ({ siteId, preSets, from, count }) => this.users.getParticipants(courseId, from, count, siteId, preSets),
 *       id: ({ id }) => id,
 *       pageSize: 50,
 *       …
 *     });
 *
 *     <core-infinite-loading
 *       [enabled]="participants.canLoadMore"
 *       [error]="participants.loadMoreError"
 *       (action)="participants.loadMore($event)"
 *     />
 *
 * Each page begins with the last row of the one before. When another row stands there, others have added or deleted
 * some, and the list is read again as far as the user has got: no row comes twice, and none is skipped.
 *
 * What belongs to the whole list, such as the forum of its discussions, can come with each page: `Part` names it, and
 * the screen finds it in `value`.
 */
export class CoreListLoader<
  T,
  Part extends CoreListPart<T> = CoreListPart<T>,
  Choices = unknown,
  Answer extends CoreListPart<T> = Part,
> extends CoreLoader<Part, Choices, Answer, CoreListLoad<Choices>> {
  /** The next page could not be loaded. The user can try again; the list doesn't by itself. */
  loadMoreError = false;

  private readonly nothing: T[] = [];
  private loadingMore?: Promise<void>;
  /** Counts the restarts, so that a page of the list before is recognised. */
  private listNumber = 0;

  constructor(list: CoreListLoaderOptions<T, Part, Choices> & { addOwnWork?: undefined });
  constructor(list: CoreListLoaderOptions<T, Part, Choices, Answer>);
  constructor(private readonly list: CoreListLoaderOptions<T, Part, Choices, Answer>) {
    super({ ...list, fetch: (load) => this.fetchRows(load), isEmpty: ({ items }) => !items.length });
  }

  get items(): T[] {
    return this.value?.items ?? this.nothing;
  }

  /** The rows that the site has given, without what `addOwnWork` adds. */
  private get rows(): T[] {
    return this.lastAnswer?.value.items ?? this.nothing;
  }

  get canLoadMore(): boolean {
    return !!this.value?.canLoadMore;
  }

  override restart(former?: Parameters<CoreLoader<Part, Choices, Answer>['restart']>[0]): Promise<void> {
    this.listNumber++;
    this.loadingMore = undefined;

    return super.restart(former);
  }

  /** @param complete Tells the control at the end of the list that the page is there. */
  async loadMore(complete?: () => void): Promise<void> {
    this.loadingMore ??= this.addPage();
    await this.loadingMore;
    complete?.();
  }

  /**
   * After a refresh by the user the list begins with its first page. Otherwise it keeps its length, so that nobody
   * loses their place.
   */
  protected override prepareLoad(preSets: CoreSiteWSPreSets, isUserWaiting: boolean): CoreListLoad<Choices> {
    const { pageSize } = this.list;
    const count = isUserWaiting ? pageSize : Math.max(pageSize, this.rows.length);

    return { ...super.prepareLoad(preSets, isUserWaiting), from: 0, count, page: 0 };
  }

  protected override isOutdated(
    { canLoadMore }: Answer,
    { count }: CoreListLoad<Choices>,
    isUserWaiting: boolean,
  ): boolean {
    return !isUserWaiting && canLoadMore && count < this.rows.length;
  }

  protected override showAnswer(
    ...answer: Parameters<CoreLoader<Part, Choices, Answer>['showAnswer']>
  ): Promise<void> | void {
    this.loadMoreError = false;

    return super.showAnswer(...answer);
  }

  private async addPage(): Promise<void> {
    const { listNumber } = this;
    this.loadMoreError = false;

    try {
      for (let tries = 0; tries < MOST_TRIES; tries++) {
        const { lastAnswer, rows } = this;
        const part = await this.fetchNextPage();
        if (!this.isWanted(listNumber) || !this.lastAnswer) {
          break;
        }
        if (lastAnswer === this.lastAnswer) {
          // When a page brings no new rows, the list has ended, even if the site says otherwise.
          const value = { ...part, canLoadMore: part.canLoadMore && part.items.length > rows.length };
          await this.showAnswer({ value, askedAt: lastAnswer.askedAt });
          break;
        }
      }
    } catch (error) {
      if (this.isWanted(listNumber)) {
        this.loadMoreError = true;
        this.showError(error);
      }
    } finally {
      if (this.isWanted(listNumber)) {
        this.loadingMore = undefined;
      }
    }
  }

  private isWanted(listNumber: number): boolean {
    return !this.destroyed && listNumber === this.listNumber;
  }

  /** Gives the list with one more page. */
  private async fetchNextPage(): Promise<Answer> {
    const { siteId, choices, seenSince, rows } = this;
    const { pageSize } = this.list;
    let isOld = false;
    const onStored = (isCurrent: boolean): void => void (isOld ||= !isCurrent);
    const load = { siteId, choices, preSets: { onStored }, unchosen: { since: seenSince } };

    try {
      const answer = await this.fetchFurther(rows, load, pageSize, rows.length + pageSize);

      // The stored pages may be of different days.
      return (isOld && (await this.findLonger(rows, load, true))) || answer;
    } catch (error) {
      const longer = isRefusal(error) ? undefined : await this.findLonger(rows, load);
      if (!longer) {
        throw error;
      }

      return longer;
    }
  }

  /** A site may give fewer rows at once than a long list has by now, so the others are asked for after them. */
  private async fetchRows(load: CoreListLoad<Choices>, isRepeated = false): Promise<Answer> {
    const { list, listNumber } = this;
    const { count } = load;
    const asked = list.fetch(load);
    if (count > list.pageSize) {
      // The next start begins with the stored first page, which must not be older than what is seen now.
      const first = { ...load, preSets: { since: load.preSets.since }, count: list.pageSize };
      void list.fetch(first).catch(() => undefined);
    }
    let answer = await asked;
    const size = Math.max(list.pageSize, answer.items.length - 1);
    while (count > list.pageSize && answer.items.length < count && answer.canLoadMore && this.isWanted(listNumber)) {
      const longer = await this.fetchFurther(answer.items, load, size, count, isRepeated);
      const { length } = longer.items;
      const canLoadMore = length > count || (longer.canLoadMore && length > answer.items.length);
      answer = { ...longer, items: longer.items.slice(0, count), canLoadMore };
    }

    return answer;
  }

  /**
   * Gives the rows with those that follow them.
   *
   * @param count How many are read again when others have changed the list.
   * @param isRepeated They are being read again already. A list that goes on changing isn't followed without end.
   */
  private async fetchFurther(
    items: T[],
    load: CoreLoad<Choices>,
    size: number,
    count: number,
    isRepeated = false,
  ): Promise<Answer> {
    const { list } = this;
    const window = windowAt(Math.max(0, items.length - 1), size);
    const next = await list.fetch({ ...load, ...window });
    const ids = next.items.map(list.id);
    const hasEnd = window.from + ids.length > items.length;
    if (!hasEnd && next.canLoadMore && ids.length > 1 && ids.length < window.count) {
      // The site gives fewer rows at once, none of them new. In smaller windows the new ones come sooner.
      return this.fetchFurther(items, load, ids.length - 1, count, isRepeated);
    }

    if (!isRepeated && items.slice(window.from).some((item, index) => list.id(item) !== ids[index])) {
      await this.invalidate();
      const preSets = { ...load.preSets, onNewer: undefined, emergencyCache: false };
      const whole = await this.fetchRows({ ...load, preSets, from: 0, page: 0, count }, true)
        // Without a connection the stored pages have to do, though they may be of different days.
        .catch(() => undefined);
      if (whole) {
        return whole;
      }
      const longer = await this.findLonger(items, load);
      if (longer) {
        return longer;
      }
      const { from, count: step, page } = window;
      if (page) {
        // Newer rows have moved some of the page before out of those that are shown.
        const before = await list
          .fetch({ ...load, from: from - step, count: step, page: page - 1 })
          .catch(() => undefined);
        items = addRows(items, before?.items ?? [], list.id);
      }
    }

    return { ...next, items: addRows(items, next.items, list.id) };
  }

  /**
   * Goes on with what is stored of the time when the list was last read at a greater length. The site isn't asked.
   *
   * @param isSame Only if it began with the same rows then.
   */
  private async findLonger(items: T[], load: CoreLoad<Choices>, isSame = false): Promise<Answer | undefined> {
    const { id } = this.list;
    const longer = await this.findParts(load, items.length);
    if (!longer || longer.items.length <= items.length) {
      return undefined;
    }
    const isOther = items.some((item, index) => id(item) !== id(longer.items[index]));

    return isSame && isOther ? undefined : { ...longer, items: goOnWithOlder(items, longer.items, id) };
  }

  /** Gives what `fetchRows` has read last at more than this length, which may have come in parts. */
  private async findParts(load: CoreLoad<Choices>, count: number): Promise<Answer | undefined> {
    const { id, fetch, pageSize } = this.list;
    const find = (window: CoreListWindow): Promise<Answer | undefined> =>
      fetch({ ...load, preSets: LONGER, ...window }).catch(() => undefined);
    let found = await find({ from: 0, page: 0, count });
    const size = (found?.items.length ?? 0) - 1;
    while (found?.canLoadMore && found.items.length > pageSize) {
      const { items }: Answer = found;
      const window = windowAt(items.length - 1, size);
      const next = await find(window);
      const all = addRows(items, next?.items ?? [], id);
      const ids = next?.items.map(id) ?? [];
      const isOther = items.slice(window.from).some((item, index) => id(item) !== ids[index]);
      if (!next || isOther || all.length === items.length) {
        break;
      }
      found = { ...next, items: all };
    }

    return found;
  }
}

/** Adds rows to others, without those that are among them already. */
export function addRows<T>(rows: T[], more: T[], id: (row: T) => unknown): T[] {
  const known = new Set(rows.map(id));

  return [...rows, ...more.filter((row) => !known.has(id(row)))];
}

/**
 * Goes on with what was last read of a longer list. Where the last two rows are neighbours there, too, it goes on behind
 * them: what stands before them, and is missing here, was deleted. Otherwise some may only have changed their places.
 */
function goOnWithOlder<T>(rows: T[], older: T[], id: (row: T) => unknown): T[] {
  const [first, last] = rows.slice(-2).map(id);
  const end = older.findIndex((row, index) => id(row) === last && index > 0 && id(older[index - 1]) === first);

  return addRows(rows, older.slice(end + 1), id);
}

/**
 * Reads a whole list for a download, of which a site may give only so many rows at once.
 *
 * @param read Gives the rows from a position on.
 */
export async function readAllRows<T>(
  read: (from: number) => Promise<CoreListPart<T>>,
  id: (row: T) => unknown,
): Promise<T[]> {
  let { items, canLoadMore } = await read(0);
  while (canLoadMore) {
    const part = await read(items.length);
    const longer = addRows(items, part.items, id);
    canLoadMore = part.canLoadMore && longer.length > items.length;
    items = longer;
  }

  return items;
}

/**
 * Goes on from the first page of a list, as the site has given it since a download, with the rows of the download in the
 * same order. None is left out that the site may still have.
 */
export function goOnWithDownload<T>(page: CoreListPart<T> | undefined, downloaded: T[], id: (row: T) => unknown): T[] {
  if (!page?.canLoadMore) {
    return page?.items ?? downloaded;
  }
  const { items, total } = page;
  const all = addRows(items, downloaded, id);
  const last = items.map(id).at(-1);
  const end = downloaded.findIndex((row) => id(row) === last);
  // What stood among the rows of the page, but isn't there, was deleted. If that leaves fewer than the site has, one was
  // only renamed, for example, and stands further down.
  const left = addRows(items, downloaded.slice(end + 1), id);

  return total !== undefined && end >= 0 && left.length >= total ? left : all;
}

/**
 * Gives the window from a position on. Some functions of the site only know pages of a fixed size, so the size is
 * chosen such that a page begins at the position or shortly before.
 */
export function windowAt(position: number, size: number): CoreListWindow {
  let best = { from: 0, count: 0, page: 0 };
  for (let count = size + 1; count >= size / 2; count--) {
    const page = Math.floor(position / count);
    if ((page + 1) * count > best.from + best.count) {
      best = { from: page * count, count, page };
    }
  }

  return best;
}
