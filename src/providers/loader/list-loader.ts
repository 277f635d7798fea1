import type { CoreSiteWSPreSets } from '@classes/site';

import { type CoreLoad, CoreLoader, type CoreLoaderOptions } from './loader';

/** Some rows of the site's list, in both ways in which its functions ask for them. */
export interface CoreListWindow {
  /** How many rows come before it. */
  from: number;
  count: number;
  /** The same as a page, counted from 0, of `count` rows each. */
  page: number;
}

export interface CoreListPart<T> {
  /** Every row that the site has given, in its order. A screen that shows only some of them leaves out the others later. */
  items: T[];
  /** Whether the site has more behind them. */
  canLoadMore: boolean;
  /** How many rows the site has, where it says so. */
  total?: number;
}

type CoreListLoad<By> = CoreLoad<By> & CoreListWindow;

export interface CoreListLoaderOptions<
  T,
  Part extends CoreListPart<T> = CoreListPart<T>,
  By = unknown,
  Answer extends CoreListPart<T> = Part,
> extends Omit<CoreLoaderOptions<Part, By, Answer, CoreListLoad<By>>, 'isEmpty'> {
  /** What tells one row from the others. */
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
  By = unknown,
  Answer extends CoreListPart<T> = Part,
> extends CoreLoader<Part, By, Answer, CoreListLoad<By>> {
  /** The last further page could not be loaded: the next one is up to the user. */
  loadMoreError = false;

  private readonly nothing: T[] = [];
  private loadingMore?: Promise<void>;
  /** Grows with every restart. */
  private listNumber = 0;

  constructor(list: CoreListLoaderOptions<T, Part, By> & { join?: undefined });
  constructor(list: CoreListLoaderOptions<T, Part, By, Answer>);
  constructor(private readonly list: CoreListLoaderOptions<T, Part, By, Answer>) {
    super({ ...list, isEmpty: ({ items }) => !items.length });
  }

  get items(): T[] {
    return this.value?.items ?? this.nothing;
  }

  /** What the site has given so far, without what `join` adds. */
  private get rows(): T[] {
    return this.answered?.value.items ?? this.nothing;
  }

  get canLoadMore(): boolean {
    return !!this.value?.canLoadMore;
  }

  override restart(former?: Parameters<CoreLoader<Part, By, Answer>['restart']>[0]): Promise<void> {
    this.listNumber++;
    this.loadingMore = undefined;

    return super.restart(former);
  }

  /** @param complete Of the control at the end of the list. */
  async loadMore(complete?: () => void): Promise<void> {
    this.loadingMore ??= this.addPage();
    await this.loadingMore;
    complete?.();
  }

  /** A user who refreshes begins at the start. What follows by itself keeps its length, so that nobody loses the place. */
  protected override describe(preSets: CoreSiteWSPreSets, isAsked: boolean): CoreListLoad<By> {
    const { pageSize } = this.list;
    const count = isAsked ? pageSize : Math.max(pageSize, this.rows.length);

    return { ...super.describe(preSets, isAsked), from: 0, count, page: 0 };
  }

  protected override isOutdated({ canLoadMore }: Answer, { count }: CoreListLoad<By>, isAsked: boolean): boolean {
    return !isAsked && canLoadMore && count < this.rows.length;
  }

  protected override accept(...answer: Parameters<CoreLoader<Part, By, Answer>['accept']>): Promise<void> | void {
    this.loadMoreError = false;

    return super.accept(...answer);
  }

  private async addPage(): Promise<void> {
    const { listNumber, answered, rows } = this;
    const isWanted = (): boolean => !this.destroyed && listNumber === this.listNumber;
    this.loadMoreError = false;

    try {
      const part = await this.readOn();
      if (isWanted() && answered === this.answered) {
        // A page without new rows is the last one, whatever the site says.
        const value = { ...part, canLoadMore: part.canLoadMore && part.items.length > rows.length };
        await this.accept({ value, asked: answered?.asked ?? 0 });
      }
    } catch (error) {
      if (isWanted()) {
        this.loadMoreError = true;
        this.tell(error);
      }
    } finally {
      if (isWanted()) {
        this.loadingMore = undefined;
      }
    }
  }

  /** The list with one page more. */
  private async readOn(): Promise<Answer> {
    const { rows: items, list } = this;
    const load = { siteId: this.siteId, by: this.by, preSets: {} };
    const window = windowAt(Math.max(0, items.length - 1), list.pageSize);
    const next = await list.fetch({ ...load, ...window });
    const ids = next.items.map(list.id);

    if (items.slice(window.from).some((item, index) => list.id(item) !== ids[index])) {
      await this.invalidate();
      const whole = await list
        .fetch({ ...load, from: 0, page: 0, count: items.length + list.pageSize })
        // Without a connection, the pages that are stored may be of different days.
        .catch(() => undefined);
      if (whole) {
        return whole;
      }
    }
    const known = new Set(items.map(list.id));

    return { ...next, items: [...items, ...next.items.filter((item) => !known.has(list.id(item)))] };
  }
}

/**
 * The rows from a position on. Some functions of the site count in pages, so it is one page of a list, whose size is
 * chosen so that it begins at the position or shortly before.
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
