import { Injectable, Injector, NgZone, inject } from '@angular/core';
import { Subject } from 'rxjs';

import { CoreHistoryProvider, type CoreHistoryStep } from './history';
import { type CorePageView, CorePageViewFactory } from './page-view';
import { CorePagesProvider } from './pages';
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
  private container?: HTMLElement;
  private entries: Entry[] = [];
  private queue: Promise<unknown> = Promise.resolve();
  private destroyed = false;
  /** What is on its way to the screen. */
  private opening?: { page: string; params: Record<string, unknown> };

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

  /** The page on the screen. */
  getActive(): CorePageView | undefined {
    return this.entries[this.entries.length - 1]?.view;
  }

  /** The page that going back would show. */
  getPrevious(): CorePageView | undefined {
    return this.entries[this.entries.length - 2]?.view;
  }

  canGoBack(): boolean {
    return this.entries.length > 1;
  }

  push(page: string, params: Record<string, unknown> = {}, options: CoreNavOptions = {}): Promise<boolean> {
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

  private open(page: string, params: Record<string, unknown>, options: CoreNavOptions): Promise<boolean> {
    return this.enqueue(async () => {
      const view = await this.create(page, params);
      const leaving = this.entries[this.entries.length - 1];
      const entry: Entry = { view };

      if (leaving) {
        leaving.focus = document.activeElement as HTMLElement;
        entry.step = this.history.add(() => this.pop());
      }
      this.entries.push(entry);
      await this.show(entry, leaving?.view, { direction: 'forward', ...options }, !!leaving);

      return true;
    });
  }

  pop(options: CoreNavOptions = {}): Promise<boolean> {
    return this.enqueue(() => this.goBackTo(this.entries.length - 2, options));
  }

  popToRoot(options: CoreNavOptions = {}): Promise<boolean> {
    return this.enqueue(() => this.goBackTo(0, options));
  }

  /** Goes back to a page of this stack, given as its instance or its view. */
  popTo(page: unknown, options: CoreNavOptions = {}): Promise<boolean> {
    return this.enqueue(() => this.goBackTo(this.indexOf(page), options));
  }

  /** Takes a page out of the stack, wherever it stands in it. */
  remove(page: unknown, options: CoreNavOptions = {}): Promise<boolean> {
    return this.enqueue(async () => {
      const index = this.indexOf(page);
      if (index === this.entries.length - 1) {
        return this.goBackTo(index - 1, { force: true, ...options });
      }
      this.drop(index < 0 ? [] : this.entries.splice(index, 1));

      return index >= 0;
    });
  }

  setRoot(page: string, params: Record<string, unknown> = {}, options: CoreNavOptions = {}): Promise<boolean> {
    return this.enqueue(async () => {
      if (!options.force && !(await this.canLeave())) {
        return false;
      }
      const entry: Entry = { view: await this.create(page, params) };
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
    await this.show(entering, leaving, { direction: 'back', ...options }, index > 0);
    this.drop(gone);
    entering.focus?.focus?.({ preventScroll: true });

    return true;
  }

  private async create(page: string, params: Record<string, unknown>): Promise<CorePageView> {
    const type = await this.pages.load(page);
    const view = this.factory.create(type, page, params, this.injector);
    view.element.classList.add('core-page-waiting');
    this.container!.appendChild(view.element);

    return view;
  }

  private async show(
    { view }: Entry,
    leaving: CorePageView | undefined,
    options: CoreNavOptions,
    canGoBack: boolean,
  ): Promise<void> {
    const { element } = view;
    view.willEnter();
    leaving?.willLeave();
    element.classList.remove('core-page-hidden');
    element.inert = false;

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
      leaving.didLeave();
    }
    view.didEnter();
    this.changes.next();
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
    // Plugins call from outside the zone, where the buttons of a new page would do nothing.
    const run = (): Promise<boolean> => this.zone.run(async () => !this.destroyed && (await operation()));
    const result = this.queue.then(run, run);
    this.queue = result;

    return result;
  }
}

function haveSameValues(first: Record<string, unknown>, second: Record<string, unknown>): boolean {
  const names = Object.keys(first);

  return names.length === Object.keys(second).length && names.every((name) => first[name] === second[name]);
}
