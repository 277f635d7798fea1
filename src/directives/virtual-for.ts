import {
  Directive,
  type DoCheck,
  type EmbeddedViewRef,
  Input,
  NgZone,
  type OnDestroy,
  TemplateRef,
  ViewContainerRef,
  inject,
} from '@angular/core';

import { isTyping } from '@providers/utils/typing';

import { UNDER_WAY } from './format-text/players';
import { findScroller } from './scroller';

export interface CoreVirtualRow<T> {
  $implicit: T;
  index: number;
  count: number;
}

interface Row<T> {
  item: T;
  view: EmbeddedViewRef<CoreVirtualRow<T>>;
}

interface Place<T> {
  row: Row<T>;
  /** Of the row on the screen. */
  edge: number;
  scrollTop: number;
}

/** Takes no room, and can't be seen. */
const AWAY = 'core-row-away';
/** In pixels, until a row has been measured. */
const FIRST_GUESS = 60;
/** The ends of the lists on a page, each in an element of its own. */
const LISTS = new WeakMap<HTMLElement, Set<Comment>>();

/**
 * Repeats a row for each entry of a long list, but only builds those near the screen:
 *
 *     <ion-item *coreVirtualFor="let person of people">…</ion-item>
 *
 * Rows may differ in height. Each is one element; two empty ones keep the room of the rows that are not there. What is
 * added or taken away above doesn't move what the user reads.
 *
 * A list that is read again brings new objects. Entries with the same `id` keep their rows, and whoever reads keeps the
 * place. For entries without one, `by` tells which are the same: `*coreVirtualFor="let file of files; by: nameOf"`.
 */
@Directive({ selector: '[coreVirtualFor][coreVirtualForOf]' })
export class CoreVirtualForDirective<T> implements DoCheck, OnDestroy {
  @Input() coreVirtualForOf: readonly T[] | null | undefined = [];
  /** This row stays as it is, however far the user scrolls away: something is being written in it. */
  @Input() coreVirtualForKeep?: T;
  /** The list opens at its end, and whoever is there sees what is added: a conversation. */
  @Input() coreVirtualForFromEnd = false;
  @Input() coreVirtualForBy: (item: T) => unknown = idOf;

  private readonly container = inject(ViewContainerRef);
  private readonly template = inject<TemplateRef<CoreVirtualRow<T>>>(TemplateRef);
  private readonly zone = inject(NgZone);
  /** The rows stand before it. */
  private readonly anchor = this.container.element.nativeElement as Comment;
  private readonly above = document.createElement('div');
  private readonly below = document.createElement('div');
  private readonly resizes = new ResizeObserver(() => this.updateLayout());
  private readonly onScroll = (): void => this.update();
  /** No row is drawn or moved now: the tap that brings the focus isn't over yet, and would be lost. */
  private readonly onFocus = (): void => {
    if (this.place !== 'end') {
      this.place = this.findPlace();
    }
  };
  /** By what tells the entries apart. */
  private readonly heights = new Map<unknown, number>();
  private rows: Row<T>[] = [];
  /** Out of sight, and out of the page. */
  private kept?: Row<T>;
  /** Out of sight, but something plays in them, which would stop outside of the page. */
  private playing: Row<T>[] = [];
  private first = 0;
  private count = 0;
  /** The row that has the focus or is read, with its place on the screen, or the end of the list after a jump there. */
  private place?: Place<T> | 'end';
  /** How far the list was scrolled there. */
  private endTop = 0;
  /** To be gone to once the page is on the screen. */
  private wanted?: T;
  private watching = false;
  private scroller?: HTMLElement;

  static ngTemplateContextGuard<T>(_row: CoreVirtualForDirective<T>, _context: unknown): _context is CoreVirtualRow<T> {
    return true;
  }

  ngDoCheck(): void {
    const items = this.items;
    const changed =
      items.length !== this.count || this.rows.some(({ item }, index) => !Object.is(item, items[this.first + index]));

    if (changed) {
      if (!this.count) {
        this.place = this.coreVirtualForFromEnd ? 'end' : undefined;
      } else if (this.place === 'end' && !this.coreVirtualForFromEnd) {
        // The user wanted to see the last rows so far, which may have got their heights only now, and not the new ones.
        if (this.scroller!.scrollTop > this.endTop - 2) {
          this.keepPlace();
        }
        this.place = undefined;
      }
      if (this.scroller?.clientHeight) {
        this.followScroll();
        // After a jump the rows had no heights yet, and nothing tells of those when the list stays as high as before.
        this.place ??= this.findPlace();
      }
      this.leaveMovedRow();
      const wanted = Math.max(this.rows.length, Math.ceil((1.5 * innerHeight) / this.averageHeight()));
      const first = this.place === 'end' ? items.length : this.first + this.findShift(items);
      const from = Math.max(0, Math.min(first, items.length - wanted));
      this.render(from, Math.min(items.length, from + wanted));
      if (this.scroller?.clientHeight) {
        this.keepPlace();
      }
    }
    if (!this.watching && this.anchor.isConnected) {
      this.watching = true;
      this.zone.runOutsideAngular(() => void this.watchScroller());
    }
  }

  ngOnDestroy(): void {
    this.kept?.view.destroy();
    LISTS.get(this.scroller!)?.delete(this.anchor);
    this.scroller?.removeEventListener('scroll', this.onScroll);
    this.scroller?.removeEventListener('focusin', this.onFocus);
    this.resizes.disconnect();
    this.above.remove();
    this.below.remove();
  }

  /** Brings a row to the top of the screen, and keeps it there while the rows around it find their heights. */
  scrollTo(item: T): void {
    if (!this.scroller?.clientHeight) {
      this.wanted = item;

      return;
    }
    const index = this.indexOf(item);
    if (index >= 0) {
      const around = Math.ceil(innerHeight / this.averageHeight());
      this.render(Math.max(0, index - around), Math.min(this.items.length, index + 2 * around));
      const row = this.rows.find((candidate) => this.isSame(candidate.item, item))!;
      elementOf(row)!.scrollIntoView();
      this.place = this.placeOf(row);
      if (this.coreVirtualForFromEnd) {
        // The row may now be drawn, because it is close to the end.
        this.update();
      }
    }
  }

  /** Shows the last row, and what is added behind it. */
  scrollToEnd(): void {
    this.place = 'end';
    if (this.scroller?.clientHeight) {
      this.render(Math.max(0, this.items.length - Math.max(this.rows.length, 1)), this.items.length);
      this.keepPlace();
    }
  }

  private get items(): readonly T[] {
    return this.coreVirtualForOf ?? [];
  }

  private isSame(one: T, other: T): boolean {
    return Object.is(this.coreVirtualForBy(one), this.coreVirtualForBy(other));
  }

  private async watchScroller(): Promise<void> {
    const scroller = await findScroller(this.anchor.parentElement!);
    if (this.anchor.isConnected) {
      this.scroller = scroller;
      LISTS.set(scroller, (LISTS.get(scroller) ?? new Set()).add(this.anchor));
      // The place of what the user reads is kept here.
      scroller.style.overflowAnchor = 'none';
      scroller.addEventListener('scroll', this.onScroll, { passive: true });
      scroller.addEventListener('focusin', this.onFocus);
      // A page that comes back, a turned device, rows that wrap in a narrower window.
      this.resizes.observe(scroller);
      // Another list above can move this one, too: a row that was added there gets its height late.
      LISTS.get(scroller)!.forEach(({ parentElement }) => parentElement && this.resizes.observe(parentElement));
      const list = this.anchor.parentElement!;
      // Elements above the list can move it, so their sizes are observed as well.
      for (let above = list.previousElementSibling; above; above = above.previousElementSibling) {
        this.resizes.observe(above);
      }
    }
  }

  /** Rows have got their real heights after they were built, or others in a narrower window. */
  private updateLayout(): void {
    if (this.scroller!.clientHeight) {
      this.followScroll();
      const { wanted } = this;
      this.wanted = undefined;
      if (wanted !== undefined) {
        this.scrollTo(wanted);
      }
      this.measure();
      this.setGaps();
      this.keepPlace();
      this.place = this.findPlace();
      this.update();
    }
  }

  /** Builds the rows of one more screen in each direction, once the user comes near the end of those that are there. */
  private update(): void {
    const scroller = this.scroller!;
    const { top, height } = scroller.getBoundingClientRect();
    const start = elementOf(this.rows[0])?.getBoundingClientRect().top;
    const end = elementOf(this.rows[this.rows.length - 1])?.getBoundingClientRect().bottom;
    if (!height || start === undefined || end === undefined) {
      return;
    }

    const near = height / 2;
    const hasMore = this.first + this.rows.length < this.count;
    this.forgetOldEnd();
    this.undoShift();
    const isAtEnd = scroller.scrollTop + scroller.clientHeight > scroller.scrollHeight - 2;
    // A row that has just got its text, or a taller foot of the page, moves the end away from those who stay there.
    const staysAtEnd = this.place === 'end' && (isAtEnd || scroller.scrollTop > this.endTop - 2);
    if (!staysAtEnd) {
      this.place = isAtEnd && (hasMore || this.coreVirtualForFromEnd) ? 'end' : this.findPlace();
    }
    if (isAtEnd) {
      this.endTop = scroller.scrollTop;
    } else if (staysAtEnd && this.coreVirtualForFromEnd && scroller.scrollTop >= this.endTop) {
      // A text that has come since hides its own end, and nobody has scrolled up. The list may be as high as before, so
      // that no change of its size tells of it.
      this.keepPlace();
    }

    if ((this.first && start > top - near) || (hasMore && end < top + height + near)) {
      const scrolled =
        this.place === 'end' ? this.offsetOf(this.count) - height : top - start + this.offsetOf(this.first);
      this.zone.run(() => this.render(this.indexAt(scrolled - height), this.indexAt(scrolled + 2 * height) + 1));
      this.keepPlace();
      if (this.place !== 'end' && !this.rows.includes(this.place?.row as Row<T>)) {
        this.place = this.findPlace();
      }
    }
  }

  private findPlace(): Place<T> | undefined {
    const { top, bottom } = this.scroller!.getBoundingClientRect();
    // What somebody is writing in a row stays in sight, whatever is added between that and the first row.
    const field = document.activeElement?.getBoundingClientRect();
    const busy = field && field.bottom > top && field.top < bottom ? this.rows.find(hasFocus) : undefined;
    const isRead = (candidate: Row<T>): boolean => elementOf(candidate)!.getBoundingClientRect().bottom > top;
    const row = busy ?? (this.isBelowOther(top) ? undefined : this.rows.find(isRead));
    // At the start, what comes above the list is to be seen.
    const isKept = this.scroller!.scrollTop > 0 || this.coreVirtualForFromEnd || (busy && isTyping());

    return row && isKept ? this.placeOf(row) : undefined;
  }

  /** The user reads another list of the page. If both kept their places, each would take the other's steps for the user's. */
  private isBelowOther(top: number): boolean {
    return [...LISTS.get(this.scroller!)!].some(
      (other) =>
        other.isConnected &&
        other.compareDocumentPosition(this.anchor) & Node.DOCUMENT_POSITION_FOLLOWING &&
        other.parentElement!.getBoundingClientRect().bottom > top,
    );
  }

  /**
   * A conversation goes to the top of its list with each message. Whoever has it on the screen stays where they are, with
   * the next row that has stayed in its place, or the one before.
   */
  private leaveMovedRow(): void {
    const { place, rows } = this;
    const read = typeof place === 'object' ? rows.indexOf(place.row) : -1;
    if (typeof place !== 'object' || read < 0 || (isTyping() && hasFocus(place.row))) {
      return;
    }
    const places = new Map(this.items.map((item, index) => [this.coreVirtualForBy(item), index]));
    const now = rows.map(({ item }) => places.get(this.coreVirtualForBy(item)) ?? -1);
    // Several may have gone to the top, so a row has moved that has passed most of those above it.
    const hasStayed = (position: number): boolean =>
      now[position] >= 0 && now.slice(0, position).filter((above) => above > now[position]).length <= position / 2;
    if (now[read] < 0 || hasStayed(read)) {
      return;
    }
    const stays = [...rows.keys()].filter(hasStayed);
    const next = stays.find((position) => position > read) ?? stays.findLast((position) => position < read);
    if (next !== undefined) {
      const average = this.averageHeight();
      const passed = rows
        .slice(Math.min(read, next), Math.max(read, next))
        .reduce((sum, { item }) => sum + (this.heights.get(this.coreVirtualForBy(item)) ?? average), 0);
      this.place = { ...place, row: rows[next], edge: place.edge + (next > read ? passed : -passed) };
    }
  }

  private placeOf(row: Row<T>): Place<T> {
    return { row, edge: this.edgeOf(row), scrollTop: this.scroller?.scrollTop ?? 0 };
  }

  /** In a conversation a day or a name may stand above a message only until older ones are there. */
  private edgeOf(row: Row<T>): number {
    return elementOf(row)!.getBoundingClientRect()[this.coreVirtualForFromEnd ? 'bottom' : 'top'];
  }

  /** The browser goes up with the end of a page that gets shorter, which is no scrolling. */
  private forgetOldEnd(): void {
    const { scrollHeight, clientHeight } = this.scroller!;
    if (typeof this.place === 'object') {
      this.place.scrollTop = Math.min(this.place.scrollTop, scrollHeight - clientHeight);
    }
  }

  /** The user, or a screen whose field opens in a row, has scrolled. That stays so, though its event is yet to come. */
  private followScroll(): void {
    this.forgetOldEnd();
    const { place } = this;
    if (typeof place === 'object' && !this.coreVirtualForFromEnd) {
      const { scrollTop } = this.scroller!;
      place.edge += place.scrollTop - scrollTop;
      place.scrollTop = scrollTop;
    }
  }

  /** Rows above that have just got their texts have moved the others, which is no scrolling. */
  private undoShift(): void {
    const { place } = this;
    if (typeof place === 'object' && this.rows.includes(place.row)) {
      const shift = this.edgeOf(place.row) + this.scroller!.scrollTop - place.edge - place.scrollTop;
      if (Math.abs(shift) >= 1) {
        this.scroller!.scrollTop += shift;
      }
    }
  }

  /** How many rows have been added above what the user reads. */
  private findShift(items: readonly T[]): number {
    const read = typeof this.place === 'object' ? this.rows.indexOf(this.place.row) : -1;
    const index = read < 0 ? -1 : items.findIndex((item) => this.isSame(item, this.rows[read].item));

    return index < 0 ? 0 : index - read - this.first;
  }

  /** Rows whose height was a guess turn out different: what the user sees stays where it was. */
  private keepPlace(): void {
    const { place } = this;
    if (place === 'end') {
      this.scroller!.scrollTop = this.scroller!.scrollHeight;
      this.endTop = this.scroller!.scrollTop;
    } else if (place && this.rows.includes(place.row)) {
      const moved = this.edgeOf(place.row) - place.edge;
      if (Math.abs(moved) >= 1) {
        this.scroller!.scrollTop += moved;
      }
      place.scrollTop = this.scroller!.scrollTop;
    }
  }

  private render(from: number, to: number): void {
    const items = this.items;
    const old = new Set([...this.rows, ...this.playing, ...(this.kept ? [this.kept] : [])]);
    this.kept = undefined;
    this.playing = [];

    this.rows = items.slice(from, to).map((item, position) => {
      const known = [...old].find((row) => this.isSame(row.item, item));
      const context = { $implicit: item, index: from + position, count: items.length };
      if (!known) {
        return { item, view: this.template.createEmbeddedView(context) };
      }
      old.delete(known);
      elementOf(known)?.classList.remove(AWAY);
      known.item = item;
      Object.assign(known.view.context, context);

      return known;
    });
    this.first = from;
    this.count = items.length;

    old.forEach((row) => this.takeOut(row));
    const playingBefore = this.playing.filter(({ item }) => this.indexOf(item) < from).length;
    this.rows.forEach((row, position) => {
      if (this.container.indexOf(row.view) !== playingBefore + position) {
        this.container.insert(row.view, playingBefore + position);
      }
      row.view.detectChanges();
      tellPlace(elementOf(row), from + position + 1, items.length);
    });
    this.setGaps();
  }

  private indexOf(item: T): number {
    return this.items.findIndex((other) => this.isSame(other, item));
  }

  private takeOut(row: Row<T>): void {
    if (isPlaying(elementOf(row)) && this.indexOf(row.item) >= 0) {
      elementOf(row)!.classList.add(AWAY);
      this.playing.push(row);

      return;
    }
    const position = this.container.indexOf(row.view);
    if (position >= 0) {
      this.container.detach(position);
    }
    if (this.coreVirtualForKeep && this.isSame(row.item, this.coreVirtualForKeep)) {
      this.kept = row;
    } else {
      row.view.destroy();
    }
  }

  private setGaps(): void {
    const last = this.first + this.rows.length;
    this.above.style.height = `${this.offsetOf(this.first)}px`;
    this.below.style.height = `${this.offsetOf(this.count) - this.offsetOf(last)}px`;
    // An empty gap would stand in the way of the first and the last row, which lists draw in their own way.
    if (this.first) {
      (elementOf(this.rows[0]) ?? this.anchor).before(this.above);
    } else {
      this.above.remove();
    }
    if (last < this.count) {
      this.anchor.after(this.below);
    } else {
      this.below.remove();
    }
  }

  private measure(): void {
    const boxes = this.rows.map((row) => elementOf(row)?.getBoundingClientRect());
    boxes.forEach((box, index) => {
      // Up to the next row, so that the room between them counts.
      const height = boxes[index + 1] ? boxes[index + 1]!.top - box!.top : box?.height;
      if (height) {
        this.heights.set(this.coreVirtualForBy(this.rows[index].item), height);
      }
    });
  }

  private averageHeight(): number {
    let sum = 0;
    this.heights.forEach((height) => (sum += height));

    return sum / this.heights.size || FIRST_GUESS;
  }

  private offsetOf(index: number): number {
    const average = this.averageHeight();

    return this.items
      .slice(0, index)
      .reduce((sum, item) => sum + (this.heights.get(this.coreVirtualForBy(item)) ?? average), 0);
  }

  private indexAt(offset: number): number {
    const average = this.averageHeight();
    let sum = 0;
    const index = this.items.findIndex(
      (item) => (sum += this.heights.get(this.coreVirtualForBy(item)) ?? average) > offset,
    );

    return index < 0 ? this.items.length : index;
  }
}

function elementOf(row: Row<unknown> | undefined): HTMLElement | undefined {
  return row?.view.rootNodes.find((node) => node instanceof HTMLElement);
}

function hasFocus(row: Row<unknown>): boolean {
  return !!elementOf(row)?.contains(document.activeElement);
}

/** Readers of the screen hear the place of a list's entry only, which may stand inside of the row. */
function tellPlace(row: HTMLElement | undefined, place: number, count: number): void {
  const isPlain = row?.localName === 'div' && !!row.parentElement?.matches('ion-list, [role="list"]');
  const entry = (isPlain && row.querySelector('ion-item')) || row;
  if (isPlain && entry === row) {
    row.role = 'listitem';
  }
  entry?.setAttribute('aria-posinset', String(place));
  entry?.setAttribute('aria-setsize', String(count));
}

/** Ids below 1 stand for something that the site doesn't have yet. */
function idOf(item: unknown): unknown {
  const id = (item as { id?: unknown } | undefined)?.id;

  return id && (typeof id === 'string' || Number(id) > 0) ? id : item;
}

/**
 * Whether something in a row may be playing. Nobody can tell that of a frame, so the one that was last tapped counts.
 */
function isPlaying(row?: HTMLElement): boolean {
  const players = Array.from(row?.querySelectorAll<HTMLMediaElement>('audio, video') ?? []);

  return players.some(({ paused, ended }) => !paused && !ended) || !!row?.querySelector(`iframe:focus, .${UNDER_WAY}`);
}
