import { Injectable, Injector, NgZone, inject } from '@angular/core';
import { Subject } from 'rxjs';

import type { CorePageArguments, CorePageName } from '@classes/pages';

import { CoreHistoryProvider, type CoreHistoryStep } from './history';
import { type CorePageView, CorePageViewFactory } from './page-view';
import { CorePagesProvider } from './pages';
import { isCovered } from './screen-lock';
import { CorePageTransition, type CoreTransitionOptions, canAnimate, nextFrame } from './transitions';

export interface CoreNavOptions extends CoreTransitionOptions {
  animate?: boolean;
  /** Leaves pages without asking them, as when the session behind them has ended. */
  force?: boolean;
}

interface Entry {
  view: CorePageView;
  step?: CoreHistoryStep;
  /** Where the focus was when another page covered this one. */
  focus?: HTMLElement;
}

/**
 * A stack of pages, the last of which is on the screen. `core-nav` holds one; a page injects the one that shows it.
 *
 * Every operation waits for the one before it, and resolves with whether it was carried out: a page may refuse to be
 * left.
 */
@Injectable()
export class CoreNavController {
  /** Emits after every change of the page on the screen. */
  readonly changes = new Subject<void>();
  readonly parent = inject(CoreNavController, { optional: true, skipSelf: true });

  private readonly injector = inject(Injector);
  private readonly pages = inject(CorePagesProvider);
  private readonly factory = inject(CorePageViewFactory);
  private readonly history = inject(CoreHistoryProvider);
  private readonly zone = inject(NgZone);
  private readonly children = new Set<CoreNavController>();
  /**
   * For a stack that lies over something else: goes back from its first page. Without it there is no way back from
   * there.
   */
  private leaveFirst?: () => Promise<boolean>;
  /** Takes the place of the only page when that is closed. */
  whenEmpty?: () => Promise<boolean>;
  private container?: HTMLElement;
  private entries: Entry[] = [];
  private queue: Promise<unknown> = Promise.resolve();
  private destroyed = false;
  /** What is on its way to the screen. */
  private opening?: { page: string; params: object };

  /** Called by the element that holds the stack. */
  attach(container: HTMLElement): void {
    this.container = container;
    this.parent?.children.add(this);
  }

  destroy(): void {
    this.destroyed = true;
    this.parent?.children.delete(this);
    this.drop(this.entries.splice(0));
  }

  get length(): number {
    return this.entries.length;
  }

  /** The whole stack has come to the screen or left it, with the tab or the pane that holds it. */
  setShown(shown: boolean): void {
    const active = this.getActive();
    const views = active ? this.shownWith(active) : [];
    if (shown) {
      views.forEach((view) => view.willEnter());
      views.forEach((view) => view.didEnter());
    } else {
      views.forEach((view) => view.willLeave());
      views.forEach((view) => view.didLeave());
    }
  }

  /** The page on the screen. */
  getActive(): CorePageView | undefined {
    return this.entries[this.entries.length - 1]?.view;
  }

  /** The stack that the page on the screen shows, such as that of the open tab; this one when it shows none. */
  getInner(): CoreNavController {
    const page = this.getActive()?.element;

    return (
      [...this.children].find(({ container }) => page?.contains(container ?? null) && isOnScreen(container)) ?? this
    );
  }

  /** The page that going back would show. */
  getPrevious(): CorePageView | undefined {
    return this.entries[this.entries.length - 2]?.view;
  }

  canGoBack(): boolean {
    return this.entries.length > 1 || !!this.leaveFirst;
  }

  /** @param leave Goes back from the first page, now that the stack lies over something else. Nothing when it doesn't. */
  setWayOut(leave?: () => Promise<boolean>): void {
    this.leaveFirst = leave;
    this.changes.next();
  }

  push<N extends CorePageName>(
    page: N,
    ...[params, options]: CorePageArguments<N, [options?: CoreNavOptions]>
  ): Promise<boolean> {
    return this.pushByName(page, params, options);
  }

  /** @param page Known at run time only: a record names it, or a site. */
  pushByName(page: string, params: object = {}, options: CoreNavOptions = {}): Promise<boolean> {
    // A second tap reaches the button before the new page covers it.
    if (this.opening?.page === page && haveSameValues(this.opening.params, params)) {
      return Promise.resolve(false);
    }
    const opening = { page, params };
    this.opening = opening;

    return this.open(page, params, options).finally(() => {
      if (this.opening === opening) {
        this.opening = undefined;
      }
    });
  }

  private open(page: string, params: object, options: CoreNavOptions): Promise<boolean> {
    return this.enqueue(async () => {
      const leaving = this.entries[this.entries.length - 1];
      if (leaving) {
        leaving.focus = focusedElement(leaving.view.element);
      }
      const view = await this.create(page, params);
      if (!view) {
        return false;
      }
      const entry: Entry = { view };
      if (leaving) {
        entry.step = this.history.add(() => this.pop(), this.container);
      }
      this.entries.push(entry);
      await this.show(entry, leaving?.view, { direction: 'forward', ...options }, !!leaving);

      return true;
    });
  }

  pop(options: CoreNavOptions = {}): Promise<boolean> {
    return this.enqueue(async () => {
      if (this.entries.length === 1 && this.leaveFirst) {
        return (options.force || (await this.canLeave())) && this.leaveFirst();
      }

      return this.goBackTo(this.entries.length - 2, options);
    });
  }

  popToRoot(options: CoreNavOptions = {}): Promise<boolean> {
    return this.enqueue(() => this.goBackTo(0, options));
  }

  /** Goes back to a page of this stack, given as its instance or its view. */
  popTo(page: unknown, options: CoreNavOptions = {}): Promise<boolean> {
    return this.enqueue(() => this.goBackTo(this.indexOf(page), options));
  }

  /**
   * Closes a page, wherever it stands in the stack, because what it shows is done or gone. Beside a list its place is
   * empty then.
   */
  remove(page: unknown, options: CoreNavOptions = {}): Promise<boolean> {
    return this.enqueue(async () => {
      const index = this.indexOf(page);
      const leave = this.leaveFirst ?? this.whenEmpty;
      if (index === 0 && this.entries.length === 1 && leave) {
        return ((options.force ?? true) || (await this.canLeave())) && leave();
      }
      if (index === this.entries.length - 1) {
        return this.goBackTo(index - 1, { force: true, ...options });
      }
      this.drop(index < 0 ? [] : this.entries.splice(index, 1));

      return index >= 0;
    });
  }

  setRoot<N extends CorePageName>(
    page: N,
    ...[params, options]: CorePageArguments<N, [options?: CoreNavOptions]>
  ): Promise<boolean> {
    return this.setRootByName(page, params, options);
  }

  /** @param page Known at run time only. */
  setRootByName(page: string, params: object = {}, options: CoreNavOptions = {}): Promise<boolean> {
    return this.enqueue(async () => {
      if (!options.force && !(await this.canLeave())) {
        return false;
      }
      const view = await this.create(page, params);
      if (!view) {
        return false;
      }
      const entry: Entry = { view };
      const old = this.entries.splice(0, this.entries.length, entry);
      await this.show(entry, old[old.length - 1]?.view, { direction: 'back', animate: false, ...options }, false);
      this.drop(old);

      return true;
    });
  }

  /** Asks the page on the screen, and the pages that it shows in stacks of its own. */
  async canLeave(): Promise<boolean> {
    const active = this.getActive();
    for (const child of this.children) {
      if (active?.element.contains(child.container ?? null) && !(await child.canLeave())) {
        return false;
      }
    }

    return !active || active.canLeave();
  }

  private async goBackTo(index: number, options: CoreNavOptions): Promise<boolean> {
    const leaving = this.getActive();
    const entering = this.entries[index];
    if (!leaving || !entering || entering.view === leaving || (!options.force && !(await this.canLeave()))) {
      return false;
    }

    const gone = this.entries.splice(index + 1);
    gone.forEach(({ step }) => step?.remove());
    await this.show(entering, leaving, { direction: 'back', ...options }, index > 0);
    this.drop(gone);

    return true;
  }

  /** Nothing when the whole stack has gone while the code of the page was on its way. */
  private async create(page: string, params: object): Promise<CorePageView | undefined> {
    const type = await this.pages.load(page);
    if (this.destroyed) {
      return undefined;
    }
    const view = this.factory.create(type, page, params, this.injector);
    view.element.classList.add('core-page-waiting');
    this.container!.appendChild(view.element);

    return view;
  }

  private async show(
    { view, focus }: Entry,
    leaving: CorePageView | undefined,
    options: CoreNavOptions,
    canGoBack: boolean,
  ): Promise<void> {
    const { element } = view;
    element.classList.remove('core-page-hidden');
    element.inert = false;
    // In a hidden tab nobody comes or goes; the page enters when the tab is shown.
    const onScreen = isOnScreen(this.container);
    const coming = onScreen ? this.shownWith(view) : [];
    const going = onScreen && leaving ? this.shownWith(leaving) : [];
    coming.forEach((page) => page.willEnter());
    going.forEach((page) => page.willLeave());

    if (leaving && options.animate !== false && canAnimate(element)) {
      // The page's elements build themselves in the next frame; moving it earlier would show it empty.
      await nextFrame();
      element.classList.remove('core-page-waiting');
      await new CorePageTransition({ entering: element, leaving: leaving.element, canGoBack }, options).play();
    }
    element.classList.remove('core-page-waiting');

    if (leaving) {
      leaving.element.classList.add('core-page-hidden');
      leaving.element.inert = true;
      going.forEach((page) => page.didLeave());
    }
    void moveFocus(view, focus);
    coming.forEach((page) => page.didEnter());
    this.changes.next();
  }

  /** A page with the pages that it shows in stacks of its own, but without those in its hidden tabs. */
  private shownWith(view: CorePageView): CorePageView[] {
    const inner = [...this.children]
      .filter(({ container }) => view.element.contains(container ?? null) && isOnScreen(container))
      .flatMap((child) => (child.getActive() ? child.shownWith(child.getActive()!) : []));

    return [view, ...inner];
  }

  private drop(entries: Entry[]): void {
    for (const entry of entries) {
      entry.step?.remove();
      entry.view.destroy();
    }
  }

  private indexOf(page: unknown): number {
    return this.entries.findIndex(({ view }) => view === page || view.page === page);
  }

  private enqueue(operation: () => Promise<boolean>): Promise<boolean> {
    const run = async (): Promise<boolean> => {
      try {
        return !this.destroyed && (await operation());
      } catch (error) {
        this.pages.failures.next(error);

        return false;
      }
    };
    // Plugins call from outside the zone, where the buttons of a new page would do nothing.
    const result = this.queue.then(() => this.zone.run(run));
    this.queue = result;

    return result;
  }
}

function isOnScreen(container?: HTMLElement): boolean {
  // A modal opens only once it holds its page, which may begin a stack of its own.
  return !!container && (container.getClientRects().length > 0 || !!container.closest('.overlay-hidden'));
}

function focusedElement(page: HTMLElement): HTMLElement | undefined {
  let focused = document.activeElement;
  if (!page.contains(focused)) {
    return undefined;
  }
  while (focused?.shadowRoot?.activeElement) {
    focused = focused.shadowRoot.activeElement;
  }

  return focused as HTMLElement;
}

/**
 * The focus has gone with the page that had it. It comes back to where it was, or starts at the title of the new page,
 * which a screen reader then reads.
 */
async function moveFocus(page: CorePageView, earlier?: HTMLElement): Promise<void> {
  const target = earlier?.isConnected ? earlier : page.title;
  // The bar around a new title builds itself in the next frames, and until then nothing in it can take the focus.
  for (let frame = 0; frame < 5 && target && !target.getClientRects().length; frame++) {
    await nextFrame();
  }
  const focused = document.activeElement;
  if (!isCovered(page.element) && (!focused || focused === document.body || focused.closest('[inert]'))) {
    target?.focus({ preventScroll: true });
  }
}

/** Records among the values, such as the arguments of a plugin, are made anew with each tap. */
function haveSameValues(first: object, second: object, depth = 1): boolean {
  const names = Object.keys(first) as (keyof typeof first)[];

  return (
    names.length === Object.keys(second).length &&
    names.every((name) => {
      const [a, b] = [first[name], second[name]];

      return a === b || (depth > 0 && isRecord(a) && isRecord(b) && haveSameValues(a, b, depth - 1));
    })
  );
}

const isRecord = (value: unknown): value is object => !!value && Object.getPrototypeOf(value) === Object.prototype;
