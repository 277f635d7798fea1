import {
  type AfterViewInit,
  Component,
  ElementRef,
  EventEmitter,
  Input,
  type OnChanges,
  Output,
  type SimpleChanges,
  inject,
  numberAttribute,
  signal,
} from '@angular/core';

import { flag } from '@classes/flag';

import { CoreIconComponent } from '../icon/icon';
import { CoreLoadingComponent } from '../loading/loading';
import type { CoreTabComponent } from './tab';

/** Several panels of one screen behind a bar of labels. It stands in the content of a page and holds `core-tab`s. */
@Component({
  selector: 'core-tabs',
  imports: [CoreIconComponent, CoreLoadingComponent],
  templateUrl: 'tabs.html',
  styleUrl: 'tabs.scss',
  host: { '[class.core-tabs-parent-scrollable]': 'parentScrollable' },
})
export class CoreTabsComponent implements AfterViewInit, OnChanges {
  /** The tab to start with, counting those without a label too. */
  @Input({ transform: numberAttribute }) selectedIndex = 0;
  @Input({ transform: flag }) hideUntil = true;
  /** The tabs scroll with the page instead of each on its own. */
  @Input({ transform: flag }) parentScrollable = false;

  @Output() readonly tabChange = new EventEmitter<CoreTabComponent>();

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly tabList = signal<CoreTabComponent[]>([]);
  private readonly selectedTab = signal<CoreTabComponent | undefined>(undefined);
  private ready = false;

  get tabs(): CoreTabComponent[] {
    return this.tabList();
  }

  /** Position of the selected tab, or -1. */
  get selected(): number {
    return this.tabs.indexOf(this.selectedTab()!);
  }

  ngOnChanges({ selectedIndex }: SimpleChanges): void {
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
  }

  /** A tab that can't be chosen stays closed. */
  selectTab(index: number): void {
    const tab = this.tabs[index];
    if (!tab?.show || !tab.enabled || tab === this.selectedTab()) {
      return;
    }
    this.selectedTab()?.selected.set(false);
    this.selectedTab.set(tab);
    tab.selected.set(true);
    tab.loaded.set(true);
    tab.tabSelect.emit();
    this.tabChange.emit(tab);
  }

  /** The page that holds the tabs has come to the screen. */
  viewDidEnter(): void {
    this.showLabel();
  }

  /** The page that holds the tabs has been left. */
  viewDidLeave(): void {}

  /** Called by the tabs themselves. */
  add(tab: CoreTabComponent): void {
    const position = ({ element }: CoreTabComponent): number =>
      element.compareDocumentPosition(tab.element) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1;
    const before = this.tabs.filter((other) => position(other) < 0);
    this.tabList.set([...before, tab, ...this.tabs.filter((other) => !before.includes(other))]);
    this.update();
  }

  remove(tab: CoreTabComponent): void {
    this.tabList.update((tabs) => tabs.filter((other) => other !== tab));
    this.update();
  }

  /** Keeps a tab open that can be chosen, as long as there is one. */
  update(): void {
    const current = this.selectedTab();
    if (!this.ready || !this.hideUntil || (current?.show && current.enabled && this.tabs.includes(current))) {
      return;
    }
    const first = this.tabs[this.selectedIndex];
    const index = first?.show && first.enabled ? this.selectedIndex : this.tabs.findIndex((tab) => tab.show && tab.enabled);
    this.selectTab(index);
  }

  private showLabel(): void {
    this.element.querySelector('[role="tab"][aria-selected="true"]')?.scrollIntoView({ block: 'nearest', inline: 'center' });
  }
}
