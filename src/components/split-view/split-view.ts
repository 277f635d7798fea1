import {
  Component,
  ElementRef,
  Input,
  type OnChanges,
  type OnDestroy,
  type OnInit,
  ViewChild,
  inject,
  signal,
} from '@angular/core';

import type { CorePageArguments, CorePageName } from '@classes/pages';
import { CoreFillDirective } from '@directives/fill';
import { isInLandmark } from '@directives/landmark';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreHistoryProvider, type CoreHistoryStep } from '@providers/nav/history';
import { CoreNavController } from '@providers/nav/nav-controller';
import type { CorePageView } from '@providers/nav/page-view';
import { CorePagesProvider } from '@providers/nav/pages';

import { CoreNavComponent } from '../nav/nav';

const PLACEHOLDER = 'CoreSplitViewPlaceholderPage';
/** Screen widths by the names that the screen framework gives them. */
const WIDTHS: Record<string, number> = { xs: 0, sm: 576, md: 768, lg: 992, xl: 1200 };
/** Both panes have room on a page of this width. */
const MIN_WIDTH = 680;
/** Each page with the list that shapes it: tabs can hold one each, of which one is on the screen. */
const shaping = new WeakMap<HTMLElement, CoreSplitViewComponent>();

/**
 * A list with, on a wide screen, the opened entry beside it. On a narrow one entries open as pages over the list.
 *
 * When the window gets too narrow for both, an open entry stays as it is and covers the list; going back from it leads
 * there, and in a wide window it stands beside the list again.
 */
@Component({
  selector: 'core-split-view',
  imports: [CoreNavComponent],
  template: `<div
      class="core-split-master core-avoid-header"
      [attr.role]="on() ? 'navigation' : null"
      (focusin)="enterList()"
    >
      <ng-content />
    </div>
    <div
      class="core-split-detail core-avoid-header"
      [attr.role]="on() && !isInMain() ? 'main' : null"
      [hidden]="!on() && !covering()"
      (keydown.shift.tab)="goBackwards()"
    >
      @if (used()) {
        <core-nav [root]="detailPage" [rootParams]="detailParams" [whenEmpty]="closeEntry" />
      }
    </div>`,
  styleUrl: 'split-view.scss',
  hostDirectives: [CoreFillDirective],
})
export class CoreSplitViewComponent implements OnInit, OnChanges, OnDestroy {
  /**
   * When both panes show: a screen width ("md"), a media query or a flag. Without it they do when the page that holds
   * the list has room for them.
   */
  @Input() when?: string | boolean;

  /** What the detail pane begins with. */
  detailPage: string = PLACEHOLDER;
  protected detailParams: object = {};

  @ViewChild(CoreNavComponent) private detail?: CoreNavComponent;

  private readonly announcer = inject(CoreAnnouncer);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly history = inject(CoreHistoryProvider);
  private readonly masterNav = inject(CoreNavController, { optional: true });
  /** Whether both panes are shown; undefined until the width of the page is known. */
  private readonly state = signal<boolean | undefined>(undefined);
  /** The opened entry covers the list, because there is no room beside it. */
  protected readonly covering = signal(false);
  /** The detail pane has been shown before. */
  protected readonly used = signal(false);
  private readonly resizes = new ResizeObserver(() => this.measure());
  private page?: HTMLElement | null;
  private step?: CoreHistoryStep;
  /** The user is moving the focus backwards with the tab key. */
  private isGoingBackwards = false;

  constructor() {
    inject(CorePagesProvider).register({
      [PLACEHOLDER]: () => import('./placeholder').then((module) => module.CoreSplitViewPlaceholderPage),
    });
  }

  ngOnChanges(): void {
    if (this.state() !== undefined) {
      this.measure();
    }
  }

  ngOnInit(): void {
    this.measure();
    // The width is 0 while the tab that holds the view is hidden, and while the view is behind a loading area.
    this.resizes.observe(this.element);
  }

  ngOnDestroy(): void {
    this.resizes.disconnect();
    this.step?.remove();
    this.shapePage(false);
  }

  protected on(): boolean {
    return !!this.state();
  }

  protected isInMain(): boolean {
    return isInLandmark(this.element);
  }

  /** Whether both panes show. */
  isOn(): boolean {
    if (this.state() === undefined) {
      this.measure();
    }

    return this.on();
  }

  /**
   * Opens a page beside the list or, on a narrow screen, over it.
   *
   * @returns Whether it has opened: the user may stay with what is being written in another entry.
   */
  push<N extends CorePageName>(pageName: N, ...[params]: CorePageArguments<N>): Promise<boolean> {
    return this.pushByName(pageName, params);
  }

  /** @param pageName Known at run time only. */
  async pushByName(pageName: string, params: object = {}): Promise<boolean> {
    if (!this.isOn()) {
      return !!(await this.masterNav?.pushByName(pageName, params));
    }
    if (this.detail) {
      const { nav } = this.detail;
      // When a list opens its first entry automatically, the focus must stay where it is.
      const isChosen =
        !!document.activeElement?.closest('.core-split-master') && this.element.contains(document.activeElement);
      const opened = await nav.setRootByName(pageName, params);
      if (opened && isChosen) {
        nav.getActive()?.title?.focus({ preventScroll: true });
      }

      return opened;
    }
    // The pane begins with it.
    this.detailPage = pageName;
    this.detailParams = params;

    return true;
  }

  /** The name of the page that shows beside the list: another one may have been opened from there since. */
  get shownPage(): string {
    return this.detail?.nav.getActive()?.name ?? this.detailPage;
  }

  /** Nothing in the list is open any more. */
  emptyDetails(): void {
    if (this.shownPage !== PLACEHOLDER) {
      void this.detail?.nav.setRoot(PLACEHOLDER);
    }
  }

  /** The stack that holds the list's page. A page pushed on it covers both panes. */
  getMasterNav(): CoreNavController {
    return this.masterNav!;
  }

  onSplitPaneChanged(visible: boolean): void {
    const before = this.state();
    this.state.set(visible);
    if (visible) {
      this.used.set(true);
    }
    if (before !== undefined && before !== visible) {
      if (visible) {
        this.uncover();
        this.detail?.nav.setShown(true);
      } else if (this.hasOpenEntry()) {
        this.cover();
      } else {
        this.detail?.nav.setShown(false);
      }
    }
  }

  private measure(): void {
    if (!this.page) {
      this.page = this.element.closest<HTMLElement>('.ion-page');
      // It changes its width with the window.
      if (this.page) {
        this.resizes.observe(this.page);
      }
    }
    // Hidden pages and tabs have no width, so the panes are arranged when they are shown again.
    const shown = this.element.getClientRects().length > 0;
    if (shown || this.state() === undefined) {
      const wanted = this.hasRoom();
      if (wanted !== this.state()) {
        this.onSplitPaneChanged(wanted);
      }
    }
    this.shapePage(shown);
  }

  private shapePage(shown: boolean): void {
    if (this.page && (shown || shaping.get(this.page) === this)) {
      shaping.set(this.page, this);
      this.page.classList.toggle('core-split-on', shown && this.on());
      this.page.classList.toggle('core-split-covered', shown && this.covering());
    }
  }

  private hasRoom(): boolean {
    const when = String(this.when ?? '');
    if (when === 'true' || when === 'false') {
      return when === 'true';
    }
    if (when) {
      return matchMedia(when in WIDTHS ? `(min-width: ${WIDTHS[when]}px)` : when).matches;
    }

    return (this.page?.offsetWidth || innerWidth) >= MIN_WIDTH;
  }

  private hasOpenEntry(): boolean {
    const nav = this.detail?.nav;

    return !!nav && (nav.canGoBack() || nav.getActive()?.name !== PLACEHOLDER);
  }

  /** Lets the opened entry cover the list, so that what the user has typed there stays in view. */
  private cover(): void {
    this.covering.set(true);
    this.listPage()?.willLeave();
    this.listPage()?.didLeave();
    this.detail!.nav.setWayBack(() => this.leaveEntry());
    this.step = this.history.add(() => this.detail!.nav.pop(), this.element);
  }

  private uncover(): void {
    this.covering.set(false);
    this.step?.remove();
    this.step = undefined;
    this.detail?.nav.setWayBack(undefined);
    this.listPage()?.willEnter();
    this.listPage()?.didEnter();
  }

  private listPage(): CorePageView | undefined {
    const active = this.masterNav?.getActive();

    return active?.element === this.page ? active : undefined;
  }

  protected goBackwards(): void {
    this.isGoingBackwards = true;
    setTimeout(() => (this.isGoingBackwards = false));
  }

  /**
   * Moves the focus from the opened entry back to its row, when the user goes back with the tab key. Otherwise it would
   * be at the end of a long list.
   */
  protected enterList(): void {
    if (this.isGoingBackwards) {
      this.isGoingBackwards = false;
      const row = this.element.querySelector<HTMLElement>('.core-split-item-selected');
      (row?.shadowRoot ?? row)?.querySelector('button')?.focus();
    }
  }

  /** Closes the opened entry, because it is done or gone, and the user goes on in the list. */
  protected readonly closeEntry = async (): Promise<boolean> => {
    void this.detail!.nav.setRoot(PLACEHOLDER, {}, { force: true });
    void this.announcer.moveFocusTo(
      () => this.element.querySelector<HTMLElement>('.core-split-item-selected') ?? this.listPage()?.title,
    );

    return true;
  };

  private async leaveEntry(): Promise<boolean> {
    this.uncover();
    this.measure();
    this.listPage()?.title?.focus({ preventScroll: true });
    void this.detail!.nav.setRoot(PLACEHOLDER, {}, { force: true });

    return true;
  }
}
