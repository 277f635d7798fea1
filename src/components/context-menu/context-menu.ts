import { Component, Input, type OnDestroy, type WritableSignal, computed, inject, signal } from '@angular/core';
import { IonHeader } from '@ionic/angular/ion-header';

import { CoreTranslatePipe } from '@pipes/translate';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CorePagesProvider } from '@providers/nav/pages';

import { CoreIconComponent } from '../icon/icon';
import { CoreNavBarButtonsComponent } from '../navbar-buttons/navbar-buttons';
import { CoreTabComponent } from '../tabs/tab';
import type { CoreContextMenuItemComponent } from './context-menu-item';

let lastId = 0;

/** The menus in the header of each page, by the page's parameters, which no other page shares. */
const headerMenus = new WeakMap<CoreNavParams, WritableSignal<CoreContextMenuComponent[]>>();

/**
 * The button for a screen's further actions. It holds `core-context-menu-item`s, which show in the list that it opens.
 * The menus that a page and the components in it place in the page's header show as one.
 */
@Component({
  selector: 'core-context-menu',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `<button
      type="button"
      class="core-icon-button bar-button"
      aria-haspopup="true"
      [hidden]="hideMenu()"
      [attr.aria-label]="ariaLabel || ('core.info' | translate)"
      [attr.aria-expanded]="expanded()"
      [attr.aria-controls]="uniqueId"
      (click)="showContextMenu($event)"
    >
      <core-icon [name]="icon" />
    </button>
    <ng-content />`,
  host: { '[attr.title]': 'null', '[attr.aria-label]': 'null' },
})
export class CoreContextMenuComponent implements OnDestroy {
  @Input() icon = 'more';
  /** Header of the list. */
  @Input() title?: string;
  @Input('aria-label') ariaLabel?: string;

  readonly uniqueId = `core-context-menu-${++lastId}`;
  readonly expanded = signal(false);
  /** Changes whenever an item does. */
  private readonly version = signal(0);
  private readonly all = new Set<CoreContextMenuItemComponent>();
  private readonly tab = inject(CoreTabComponent, { optional: true });
  private readonly navigator = inject(CoreNavigatorProvider);

  private readonly isInHeader =
    !!inject(CoreNavBarButtonsComponent, { optional: true }) || !!inject(IonHeader, { optional: true });
  private readonly neighbours = this.findNeighbours();

  /** Of this very menu. */
  readonly ownItems = computed(() => {
    this.version();

    return this.tab?.selected() === false ? [] : [...this.all].filter((item) => !item.hidden);
  });

  /** What is on offer now, in order. The first menu of a header that has something shows what the others have too. */
  readonly items = computed(() => {
    const menus = this.neighbours();
    const items = menus.find((menu) => menu.ownItems().length) === this ? menus.flatMap((menu) => menu.ownItems()) : [];

    return items.sort((a, b) => (b.priority ?? 0) - (a.priority ?? 0));
  });
  readonly hideMenu = computed(() => !this.items().length);

  constructor() {
    inject(CorePagesProvider).register({
      CoreContextMenuPopoverComponent: () =>
        import('./context-menu-popover').then((module) => module.CoreContextMenuPopoverComponent),
    });
  }

  ngOnDestroy(): void {
    this.neighbours.update((menus) => menus.filter((menu) => menu !== this));
  }

  async showContextMenu(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    this.expanded.set(true);
    const { data } = await this.navigator.openPopover<CoreContextMenuItemComponent>(
      'CoreContextMenuPopoverComponent',
      { title: this.title, items: this.items, uniqueId: this.uniqueId },
      event,
    );
    this.expanded.set(false);
    data?.onClosed.emit();
  }

  /** Called by the items themselves. */
  addItem(item: CoreContextMenuItemComponent): void {
    this.all.add(item);
    this.itemsChanged();
  }

  removeItem(item: CoreContextMenuItemComponent): void {
    this.all.delete(item);
    this.itemsChanged();
  }

  itemsChanged(): void {
    this.version.update((version) => version + 1);
  }

  private findNeighbours(): WritableSignal<CoreContextMenuComponent[]> {
    const page = this.isInHeader && inject(CoreNavParams, { optional: true });
    const menus = (page && headerMenus.get(page)) || signal<CoreContextMenuComponent[]>([]);
    if (page) {
      headerMenus.set(page, menus);
    }
    menus.update((others) => [...others, this]);

    return menus;
  }
}
