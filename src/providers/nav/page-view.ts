import {
  ApplicationRef,
  type ComponentRef,
  EnvironmentInjector,
  ErrorHandler,
  Injectable,
  Injector,
  NgZone,
  type StaticProvider,
  type Type,
  createComponent,
  inject,
} from '@angular/core';
import { Subject } from 'rxjs';

import type { CorePageName, CorePageParams } from '@classes/pages';

import type { CorePage } from './pages';

/** How far these keys scroll a page, in screen heights. */
const KEYS: Record<string, number> = {
  ArrowDown: 0.1,
  ArrowUp: -0.1,
  PageDown: 0.9,
  PageUp: -0.9,
  ' ': 0.9,
  End: 1e6,
  Home: -1e6,
};

/** The parameters that a page was opened with. The page names itself: `inject(CoreNavParams<'CoreLoginSitePage'>)`. */
export class CoreNavParams<N extends CorePageName> {
  constructor(
    readonly data: CorePageParams[N],
    readonly page: string = '',
  ) {}

  get<P extends keyof CorePageParams[N]>(name: P): CorePageParams[N][P] {
    return this.data[name];
  }
}

/** Tells the parts of a page whether the page is on the screen. */
export class CorePageVisibility {
  readonly changes = new Subject<boolean>();
  /** Emits when the user refreshes the page, for parts of it that load by themselves. */
  readonly refreshed = new Subject<void>();
  /** Functions that are called before the page closes. If one rejects or gives false, the page stays open. */
  readonly guards = new Set<() => boolean | Promise<boolean>>();
  /** The page has fully arrived: its animation is over. */
  hasArrived = false;
  private shown = false;

  get isShown(): boolean {
    return this.shown;
  }

  setShown(shown: boolean): void {
    this.shown = shown;
    this.changes.next(shown);
  }
}

/** A page that exists on the screen or behind another one. */
export class CorePageView {
  readonly element: HTMLElement;
  readonly page: CorePage;
  /** Angular's change detection is only run for pages that aren't hidden. */
  private state: 'hidden' | 'entering' | 'shown' | 'leaving' = 'hidden';
  private failed = false;

  constructor(
    readonly name: string,
    readonly params: object,
    private readonly component: ComponentRef<unknown>,
    private readonly visibility: CorePageVisibility,
    private readonly errorHandler: ErrorHandler,
    private readonly onDestroy: () => void,
  ) {
    this.element = component.location.nativeElement;
    this.page = component.instance as CorePage;
    this.element.addEventListener('keydown', (event) => {
      this.scroll(event);
      if (event.key === 'Enter') {
        // Change detection runs once a frame. A letter that was typed since may have enabled the button that this key
        // presses.
        this.check();
      }
    });
  }

  get title(): HTMLElement | null {
    return this.element.querySelector<HTMLElement>(':scope > ion-header ion-title');
  }

  /** Runs change detection for this page. An error in its template doesn't affect other pages. */
  check(): void {
    if (this.state !== 'hidden') {
      try {
        this.component.changeDetectorRef.detectChanges();
        this.failed = false;
      } catch (error) {
        if (!this.failed) {
          this.failed = true;
          this.errorHandler.handleError(error);
        }
      }
    }
  }

  willEnter(): void {
    if (this.state === 'hidden') {
      this.state = 'entering';
      this.visibility.setShown(true);
      // The page's `ngOnInit` runs before `ionViewWillEnter`.
      this.check();
      this.markTitle();
      this.page.ionViewWillEnter?.();
      this.check();
    }
  }

  didEnter(): void {
    if (this.state === 'entering') {
      this.state = 'shown';
      this.visibility.hasArrived = true;
      this.page.ionViewDidEnter?.();
    }
  }

  willLeave(): void {
    if (this.state === 'entering' || this.state === 'shown') {
      this.state = 'leaving';
      this.visibility.hasArrived = false;
      this.page.ionViewWillLeave?.();
    }
  }

  didLeave(): void {
    if (this.state === 'leaving') {
      this.page.ionViewDidLeave?.();
      this.check();
      this.state = 'hidden';
      this.visibility.setShown(false);
    }
  }

  /** Makes the title a heading that can take the focus, because screen readers start there on a new page. */
  private markTitle(): void {
    this.title?.setAttribute('role', 'heading');
    this.title?.setAttribute('aria-level', '1');
    this.title?.setAttribute('tabindex', '-1');
    // Ionic allows several lines only in titles of this size.
    this.title?.setAttribute('size', 'small');
  }

  /**
   * Lets the keys scroll the page while its title has the focus. The title is outside of the scrolled area, so the
   * browser doesn't do that.
   */
  private scroll(event: KeyboardEvent): void {
    if (event.target === this.title && event.key in KEYS) {
      event.preventDefault();
      const contents = [...this.element.querySelectorAll('ion-content')];
      void contents
        .find((content) => content.getClientRects().length)
        ?.scrollByPoint(0, KEYS[event.key] * innerHeight, 0);
    }
  }

  async canLeave(): Promise<boolean> {
    try {
      for (const guard of this.visibility.guards) {
        if (!(await guard())) {
          return false;
        }
      }

      return (await this.page.ionViewCanLeave?.()) !== false;
    } catch {
      return false;
    }
  }

  destroy(): void {
    this.onDestroy();
    this.component.destroy();
    this.element.remove();
  }
}

/** Makes pages and keeps their templates up to date. */
@Injectable({ providedIn: 'root' })
export class CorePageViewFactory {
  private readonly environmentInjector = inject(EnvironmentInjector);
  private readonly errorHandler = inject(ErrorHandler);
  private readonly views = new Set<CorePageView>();

  constructor() {
    const zone = inject(NgZone);
    const app = inject(ApplicationRef);
    zone.onMicrotaskEmpty.subscribe(() => {
      zone.run(() => this.views.forEach((view) => view.check()));
      // Runs what pages have planned for after the change detection, such as removing an element at the end of its
      // animation.
      app.tick();
    });
  }

  /** @param injector Provides what belongs to the place of the page, such as the stack that shows it. */
  create(
    type: Type<unknown>,
    name: string,
    params: object,
    injector: Injector,
    providers: StaticProvider[] = [],
  ): CorePageView {
    const visibility = new CorePageVisibility();
    const component = createComponent(type, {
      environmentInjector: this.environmentInjector,
      elementInjector: Injector.create({
        parent: injector,
        providers: [
          { provide: CoreNavParams, useValue: new CoreNavParams(params, name) },
          { provide: CorePageVisibility, useValue: visibility },
          ...providers,
        ],
      }),
    });
    const view: CorePageView = new CorePageView(name, params, component, visibility, this.errorHandler, () =>
      this.views.delete(view),
    );
    view.element.classList.add('ion-page');
    this.views.add(view);

    return view;
  }
}
