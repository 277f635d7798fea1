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
  /** Leaves pages without asking them first, for example when the session has ended. */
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
   * Goes back from the first page, for a stack that covers something else. Without it there is no way back from there.
   */
  private goBackFromFirst?: () => Promise<boolean>;
  /** Called when the only page is closed, to show something in its place. */
  whenEmpty?: () => Promise<boolean>;
  private container?: HTMLElement;
  private entries: Entry[] = [];
  private queue: Promise<unknown> = Promise.resolve();
  private destroyed = false;
  /** The page that is being opened. */
  private opening?: { page: string; params: object };

  /** Called by the element that holds the stack. */
  attach(container: HTMLElement): void {
    this.container = container;
    this.parent?.children.add(this);
  }

  destroy(): void {
    this.destroyed = true;
    this.parent?.children.delete(this);
    this.destroyEntries(this.entries.splice(0));
  }

  get length(): number {
    return this.entries.length;
  }

  /**
   * Tells the shown pages that the whole stack has come to the screen or left it, with the tab or the pane that holds
   * it.
   */
  setShown(shown: boolean): void {
    const active = this.getActive();
    const views = active ? this.getShownViews(active) : [];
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
  getInnerStack(): CoreNavController {
    const page = this.getActive()?.element;

    return (
      [...this.children].find(({ container }) => page?.contains(container ?? null) && isOnScreen(container)) ?? this
    );
  }

  isWithin(element: HTMLElement): boolean {
    return element.contains(this.container ?? null);
  }

  /** The page that going back would show. */
  getPrevious(): CorePageView | undefined {
    return this.entries[this.entries.length - 2]?.view;
  }

  canGoBack(): boolean {
    return this.entries.length > 1 || !!this.goBackFromFirst;
  }

  /**
   * @param goBack Goes back from the first page, while the stack covers something else. Nothing when it covers nothing.
   */
  setWayBack(goBack?: () => Promise<boolean>): void {
    this.goBackFromFirst = goBack;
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
    // A second tap can reach the button before the new page covers it.
    if (this.opening?.page === page && haveSameValues(this.opening.params, params)) {
      return Promise.resolve(false);
    }
    const opening = { page, params };
    this.opening = opening;

    return this.openPage(page, params, options).finally(() => {
      if (this.opening === opening) {
        this.opening = undefined;
      }
    });
  }

  private openPage(page: string, params: object, options: CoreNavOptions): Promise<boolean> {
    return this.enqueue(async () => {
      const leaving = this.entries[this.entries.length - 1];
      if (leaving) {
        leaving.focus = focusedElement(leaving.view.element);
      }
      const view = await this.createView(page, params);
      if (!view) {
        return false;
      }
      const entry: Entry = { view };
      if (leaving) {
        entry.step = this.history.add(() => this.pop(), this.container);
      }
      this.entries.push(entry);
      await this.bringToScreen(entry, leaving?.view, { direction: 'forward', ...options }, !!leaving);

      return true;
    });
  }

  pop(options: CoreNavOptions = {}): Promise<boolean> {
    return this.enqueue(async () => {
      if (this.entries.length === 1 && this.goBackFromFirst) {
        return (options.force || (await this.canLeave())) && this.goBackFromFirst();
      }

      return this.goBackTo(this.entries.length - 2, options);
    });
  }

  popToRoot(options: CoreNavOptions = {}): Promise<boolean> {
    return this.enqueue(() => this.goBackTo(0, options));
  }

  /**
   * Closes a page, wherever it is in the stack, because what it shows is done or gone. Beside a list an empty pane
   * takes its place.
   */
  remove(page: unknown, options: CoreNavOptions = {}): Promise<boolean> {
    return this.enqueue(async () => {
      const index = this.indexOf(page);
      const leave = this.goBackFromFirst ?? this.whenEmpty;
      if (index === 0 && this.entries.length === 1 && leave) {
        return ((options.force ?? true) || (await this.canLeave())) && leave();
      }
      if (index === this.entries.length - 1) {
        return this.goBackTo(index - 1, { force: true, ...options });
      }
      this.destroyEntries(index < 0 ? [] : this.entries.splice(index, 1));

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
      const view = await this.createView(page, params);
      if (!view) {
        return false;
      }
      const entry: Entry = { view };
      const old = this.entries.splice(0, this.entries.length, entry);
      await this.bringToScreen(
        entry,
        old[old.length - 1]?.view,
        { direction: 'back', animate: false, ...options },
        false,
      );
      this.destroyEntries(old);

      return true;
    });
  }

  /** Asks the page on the screen, and the pages in its own stacks, whether the user may leave. */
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
    await this.bringToScreen(entering, leaving, { direction: 'back', ...options }, index > 0);
    this.destroyEntries(gone);

    return true;
  }

  /** Gives nothing when the stack was destroyed while the code of the page was loading. */
  private async createView(page: string, params: object): Promise<CorePageView | undefined> {
    const type = await this.pages.load(page);
    if (this.destroyed) {
      return undefined;
    }
    const view = this.factory.create(type, page, params, this.injector);
    view.element.classList.add('core-page-waiting');
    this.container!.appendChild(view.element);

    return view;
  }

  private async bringToScreen(
    { view, focus }: Entry,
    leaving: CorePageView | undefined,
    options: CoreNavOptions,
    canGoBack: boolean,
  ): Promise<void> {
    const { element } = view;
    element.classList.remove('core-page-hidden');
    element.inert = false;
    // In a hidden tab no page enters or leaves. That happens when the tab is shown.
    const onScreen = isOnScreen(this.container);
    const coming = onScreen ? this.getShownViews(view) : [];
    const going = onScreen && leaving ? this.getShownViews(leaving) : [];
    coming.forEach((page) => page.willEnter());
    going.forEach((page) => page.willLeave());

    if (leaving && options.animate !== false && canAnimate(element)) {
      // The elements of the page are built in the next frame. Before that the animation would move an empty page.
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

  /** Gives a page and the pages that it shows in its own stacks, without those in hidden tabs. */
  private getShownViews(view: CorePageView): CorePageView[] {
    const inner = [...this.children]
      .filter(({ container }) => view.element.contains(container ?? null) && isOnScreen(container))
      .flatMap((child) => (child.getActive() ? child.getShownViews(child.getActive()!) : []));

    return [view, ...inner];
  }

  private destroyEntries(entries: Entry[]): void {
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
    // Plugins call this from outside of Angular's zone, where the buttons of a new page would not work.
    const result = this.queue.then(() => this.zone.run(run));
    this.queue = result;

    return result;
  }
}

function isOnScreen(container?: HTMLElement): boolean {
  // A modal page is created before its overlay is shown, and may begin a stack of its own.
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
 * Moves the focus to where it was when the user left this page, or to the title of a new page, which a screen reader
 * then reads.
 */
async function moveFocus(page: CorePageView, earlier?: HTMLElement): Promise<void> {
  const target = earlier?.isConnected ? earlier : page.title;
  // The toolbar around the title is built in the next frames. Before that its title can't take the focus.
  for (let frame = 0; frame < 5 && target && !target.getClientRects().length; frame++) {
    await nextFrame();
  }
  const focused = document.activeElement;
  if (!isCovered(page.element) && (!focused || focused === document.body || focused.closest('[inert]'))) {
    target?.focus({ preventScroll: true });
  }
}

/**
 * Compares the values of two records of parameters. Records inside them, such as the arguments of a plugin, are new
 * objects with each tap.
 */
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
