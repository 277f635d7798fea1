import {
  Component,
  type DoCheck,
  ElementRef,
  Injector,
  Input,
  type OnDestroy,
  computed,
  inject,
  signal,
} from '@angular/core';

import { CoreTranslatePipe } from '@pipes/translate';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CorePagesProvider } from '@providers/nav/pages';

import { CoreIconComponent } from '../icon/icon';
import { CoreTabComponent } from '../tabs/tab';
import type { CoreContextMenuItemComponent } from './context-menu-item';
import { CoreContextMenus } from './context-menus';

let lastId = 0;

/**
 * The button for a screen's further actions. It holds `core-context-menu-item`s, which show in the list that it opens.
 * Of several menus in one header the first keeps its button, and offers the items of all.
 */
@Component({
  selector: 'core-context-menu',
  imports: [CoreIconComponent, CoreTranslatePipe],
  // An icon that is moved into the header before it has its name would stay empty, so the button comes with its items.
  template: `@if (!hideMenu()) {
      <button
        type="button"
        class="core-icon-button bar-button"
        aria-haspopup="true"
        [attr.aria-label]="ariaLabel || ('core.info' | translate)"
        [attr.aria-expanded]="expanded()"
        [attr.aria-controls]="expanded() ? uniqueId : null"
        (click)="showContextMenu($event)"
      >
        <core-icon [name]="icon || 'more'" />
      </button>
    }
    <ng-content />`,
  styles: `
    :host {
      display: inline-flex;
    }
  `,
  host: { '[attr.title]': 'null', '[attr.aria-label]': 'null' },
})
export class CoreContextMenuComponent implements DoCheck, OnDestroy {
  @Input() icon?: string = 'more';
  /** Header of the list. */
  @Input() title?: string;
  @Input('aria-label') ariaLabel?: string;

  readonly uniqueId = `core-context-menu-${++lastId}`;
  readonly expanded = signal(false);

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly injector = inject(Injector);
  private readonly menus = inject(CoreContextMenus);
  private readonly navigator = inject(CoreNavigatorProvider);
  readonly tab = inject(CoreTabComponent, { optional: true });
  /** The header that the menu stands in, as it is written or because its buttons have been moved there. */
  private readonly header = signal<Element | null>(null);
  private readonly own = signal<readonly CoreContextMenuItemComponent[]>([]);
  /** Changes whenever an item does. */
  private readonly version = signal(0);

  private readonly group = computed(() => {
    const header = this.header();
    const all = header ? this.menus.all().filter((menu) => menu.header() === header) : [this];

    return all.filter((menu) => menu.tab?.isShown() !== false);
  });

  /** What is on offer now, in order. */
  readonly items = computed(() =>
    this.group()
      .flatMap((menu) => menu.offered())
      .sort((a, b) => (b.priority || 0) - (a.priority || 0)),
  );
  readonly hideMenu = computed(() => this.group()[0] !== this || !this.items().length);

  constructor() {
    this.menus.add(this);
    inject(CorePagesProvider).register({
      CoreContextMenuPopoverComponent: () =>
        import('./context-menu-popover').then((module) => module.CoreContextMenuPopoverComponent),
    });
  }

  ngDoCheck(): void {
    this.header.set(this.element.closest('ion-header'));
  }

  ngOnDestroy(): void {
    this.menus.remove(this);
  }

  async showContextMenu(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    let chosen: CoreContextMenuItemComponent | undefined;

    this.expanded.set(true);
    await this.navigator.openPopover(
      'CoreContextMenuPopoverComponent',
      {
        title: this.title,
        items: this.items,
        uniqueId: this.uniqueId,
        onChoose: (item: CoreContextMenuItemComponent) => (chosen = item),
      },
      event,
      { cssClass: 'core-context-menu-popover' },
      this.injector,
    );
    this.expanded.set(false);
    chosen?.onClosed.emit();
  }

  /** Called by the items themselves. */
  addItem(item: CoreContextMenuItemComponent): void {
    this.own.update((items) => [...items, item]);
  }

  removeItem(item: CoreContextMenuItemComponent): void {
    this.own.update((items) => items.filter((other) => other !== item));
  }

  itemsChanged(): void {
    this.version.update((version) => version + 1);
  }

  offered(): CoreContextMenuItemComponent[] {
    this.version();

    return this.own().filter((item) => !item.hidden);
  }
}
