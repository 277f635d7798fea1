import {
  type AfterViewInit,
  Component,
  ElementRef,
  EventEmitter,
  Input,
  type OnChanges,
  type OnDestroy,
  Output,
  type SimpleChanges,
  ViewChild,
  inject,
  numberAttribute,
  signal,
} from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CoreFillDirective } from '@directives/fill';
import { CoreLandmarkDirective } from '@directives/landmark';
import { findScroller } from '@directives/scroller';
import { motionIsReduced } from '@providers/nav/transitions';

import { CoreIconComponent } from '../icon/icon';
import { CoreLoadingComponent } from '../loading/loading';
import type { CoreTabComponent } from './tab';

/** In px. Narrower panels would have too little room beside one another. */
const BESIDE_FROM = 700;

/** Several panels of one screen behind a bar of labels. It stands in a page and holds `core-tab`s. */
@Component({
  selector: 'core-tabs',
  imports: [CoreIconComponent, CoreLoadingComponent],
  templateUrl: 'tabs.html',
  styleUrl: 'tabs.scss',
  hostDirectives: [CoreFillDirective, CoreLandmarkDirective],
  host: { '[class.core-tabs-parent-scrollable]': 'parentScrollable', '[class.core-tabs-beside]': 'allOpen()' },
})
export class CoreTabsComponent implements AfterViewInit, OnChanges, OnDestroy {
  /** The tab to start with, counting those without a label too. */
  @Input({ transform: numberAttribute }) selectedIndex = 0;
  @Input({ transform: flag }) hideUntil: Flag = true;
  /** The tabs scroll with the page instead of each on its own. */
  @Input({ transform: flag }) parentScrollable: Flag = false;

  /** Where there is room, all tabs are open, each below its label. */
  @Input({ transform: flag }) beside: Flag = false;
  readonly allOpen = signal(false);

  @Output() readonly tabChange = new EventEmitter<CoreTabComponent>();

  /** Labels lie beyond the start or the end of the bar. */
  protected readonly moreBefore = signal(false);
  protected readonly moreAfter = signal(false);

  @ViewChild('bar', { static: true }) private bar!: ElementRef<HTMLElement>;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly fill = inject(CoreFillDirective);
  private readonly tabList = signal<CoreTabComponent[]>([]);
  private readonly selectedTab = signal<CoreTabComponent | undefined>(undefined);
  private readonly resizes = new ResizeObserver(() => {
    const width = this.element.clientWidth;
    // Behind another page it has none, and the user comes back to where they were reading.
    if (width) {
      this.allOpen.set(!!this.beside && width >= BESIDE_FROM);
      this.updateArrows();
    }
  });
  private ready = false;

  get tabs(): CoreTabComponent[] {
    return this.tabList();
  }

  /** Position of the selected tab, or -1. */
  get selected(): number {
    return this.tabs.indexOf(this.selectedTab()!);
  }

  ngOnChanges({ selectedIndex }: SimpleChanges): void {
    this.fill.enabled = !this.parentScrollable;
    // The tabs get their own values of the same moment right after this, and only then is it known which can be chosen.
    queueMicrotask(() => {
      if (selectedIndex && this.selectedTab()) {
        this.selectTab(this.selectedIndex);
      }
      this.update();
    });
  }

  ngAfterViewInit(): void {
    this.ready = true;
    this.update();
    this.resizes.observe(this.bar.nativeElement);
  }

  ngOnDestroy(): void {
    this.resizes.disconnect();
  }

  /** A tab that can't be chosen stays closed. */
  selectTab(index: number): void {
    const tab = this.tabs[index];
    if (!isOffered(tab) || tab === this.selectedTab()) {
      return;
    }
    const from = this.selectedTab();
    if (from && this.parentScrollable) {
      void this.changePosition(from, tab);
    }
    this.open(tab);
  }

  /** Called by the tabs themselves. Where all are open, somebody works in this one, and goes on there in a narrow window. */
  use(tab: CoreTabComponent): void {
    if (this.allOpen() && tab !== this.selectedTab()) {
      this.open(tab);
    }
  }

  /** The page that holds the tabs has come to the screen, maybe in a window of another size. */
  viewDidEnter(): void {
    this.showLabel();
  }

  /** The page that holds the tabs has been left. A half-finished movement of the bar ends there. */
  viewDidLeave(): void {
    this.bar.nativeElement.scrollTo({ left: this.bar.nativeElement.scrollLeft });
  }

  /** Called by the tabs themselves. */
  add(tab: CoreTabComponent): void {
    const isBefore = (other: CoreTabComponent): boolean =>
      !!(other.element.compareDocumentPosition(tab.element) & Node.DOCUMENT_POSITION_FOLLOWING);
    this.tabList.update((tabs) => [...tabs.filter(isBefore), tab, ...tabs.filter((other) => !isBefore(other))]);
    this.update();
  }

  remove(tab: CoreTabComponent): void {
    this.tabList.update((tabs) => tabs.filter((other) => other !== tab));
    this.update();
  }

  /** Keeps a tab open that is on offer, as long as there is one. */
  update(): void {
    if (!this.ready || !this.hideUntil) {
      return;
    }
    if (!isOffered(this.selectedTab()) || this.selected < 0) {
      this.close();
      this.selectTab(isOffered(this.tabs[this.selectedIndex]) ? this.selectedIndex : this.tabs.findIndex(isOffered));
    }
    setTimeout(() => this.updateArrows());
  }

  protected updateArrows(): void {
    const { scrollLeft, scrollWidth, clientWidth } = this.bar.nativeElement;
    // From right to left the way is counted in negative numbers.
    const way = Math.abs(scrollLeft);
    this.moreBefore.set(way > 1);
    this.moreAfter.set(way + clientWidth < scrollWidth - 1);
  }

  /** @param direction 1 towards the end of the bar, -1 towards its start. */
  protected move(direction: number): void {
    const bar = this.bar.nativeElement;
    const rtl = getComputedStyle(bar).direction === 'rtl' ? -1 : 1;
    bar.scrollBy({ left: direction * rtl * bar.clientWidth * 0.7, behavior: motionIsReduced() ? 'instant' : 'smooth' });
  }

  /** The arrow keys move along the labels; a tab opens when it is chosen, since that may load something. */
  protected onKey(event: KeyboardEvent): void {
    const labels = Array.from(this.bar.nativeElement.querySelectorAll<HTMLElement>('[role="tab"]:not([disabled])'));
    const index = labels.indexOf(event.target as HTMLElement);
    const rtl = getComputedStyle(this.bar.nativeElement).direction === 'rtl' ? -1 : 1;
    const targets: Record<string, number> = {
      ArrowRight: index + rtl,
      ArrowLeft: index - rtl,
      Home: 0,
      End: labels.length - 1,
    };

    if (index >= 0 && event.key in targets) {
      event.preventDefault();
      labels[(targets[event.key] + labels.length) % labels.length].focus();
    }
  }

  /** The page's content scrolls all tabs, and each of them keeps its own place in it. */
  private async changePosition(from: CoreTabComponent, to: CoreTabComponent): Promise<void> {
    const scroller = await findScroller(this.element);
    const { scrollTop } = scroller;
    const start = this.element.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scrollTop;
    from.scrollTop = scrollTop;
    // What is out of sight above the tabs stays so.
    setTimeout(() => (scroller.scrollTop = Math.max(to.scrollTop, Math.min(scrollTop, start))));
  }

  private open(tab: CoreTabComponent): void {
    this.close();
    this.selectedTab.set(tab);
    tab.open();
    this.tabChange.emit(tab);
    setTimeout(() => this.showLabel());
  }

  private close(): void {
    this.selectedTab()?.selected.set(false);
    this.selectedTab.set(undefined);
  }

  private showLabel(): void {
    const label = this.element.querySelector<HTMLElement>(':scope > .core-tabs-head [aria-selected="true"]');
    const bar = this.bar.nativeElement;
    if (label) {
      const room = (bar.clientWidth - label.offsetWidth) / 2;
      bar.scrollTo({
        left: label.offsetLeft - bar.offsetLeft - room,
        behavior: motionIsReduced() ? 'instant' : 'smooth',
      });
    }
    this.updateArrows();
  }
}

function isOffered(tab: CoreTabComponent | undefined): tab is CoreTabComponent {
  return !!tab?.show && !!tab.enabled;
}
