import { Component, ElementRef, Input, forwardRef, inject } from '@angular/core';

import { CoreTranslatePipe } from '@pipes/translate';
import { CoreHistoryProvider, type CoreHistoryStep } from '@providers/nav/history';

import { CoreIconComponent } from '../icon/icon';
import type { CoreMainTabComponent } from './main-tab';
import { CoreMainTabs } from './registry';

/** The main menu's bar of buttons with the tabs that they open. Below the pages on a phone, beside them on a wide screen. */
@Component({
  selector: 'core-main-tabs',
  imports: [CoreIconComponent, CoreTranslatePipe],
  templateUrl: 'main-tabs.html',
  styleUrl: 'main-tabs.scss',
  providers: [{ provide: CoreMainTabs, useExisting: forwardRef(() => CoreMainTabsComponent) }],
})
export class CoreMainTabsComponent extends CoreMainTabs {
  @Input() tabsLayout?: string;
  /** Only false puts the bar in its loading state. */
  @Input() loaded?: boolean;

  hidden = false;
  tabs: CoreMainTabComponent[] = [];
  selected?: CoreMainTabComponent;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly history = inject(CoreHistoryProvider);
  private readonly steps = new Map<CoreMainTabComponent, CoreHistoryStep>();

  override add(tab: CoreMainTabComponent): void {
    this.tabs.push(tab);
    queueMicrotask(() => (this.tabs = this.inOrder()));
  }

  override remove(tab: CoreMainTabComponent): void {
    this.tabs = this.tabs.filter((other) => other !== tab);
    this.steps.get(tab)?.remove();
    this.steps.delete(tab);

    if (this.selected === tab) {
      this.selected = undefined;
      // The menu page may be going altogether; then nobody is left to choose for.
      queueMicrotask(() => this.element.isConnected && !this.selected && this.selectFirst());
    }
  }

  /** @param byUser A tap on the button of the open tab leads back to the tab's first page. */
  async select(tab: CoreMainTabComponent, _options?: unknown, _fromUrl?: boolean, byUser = false): Promise<void> {
    if (byUser && !(tab.enabled && tab.show)) {
      return;
    }
    const previous = this.selected;
    if (previous === tab) {
      if (byUser) {
        await tab.nav?.popToRoot();
      }

      return;
    }

    if (previous) {
      this.rememberWay(previous, tab);
    }
    this.show(tab);
  }

  selectFirst(): void {
    // Tabs may have joined a moment ago, those of the entries after the one for more.
    const first = this.inOrder().find((tab) => tab.enabled && tab.show);
    if (first) {
      void this.select(first);
    }
  }

  /** Opens the tab that has no button. */
  async selectRedirect(): Promise<void> {
    const [tab] = this.tabs;
    tab.openRoot();
    await this.select(tab);
  }

  changeVisibility(visible: boolean): void {
    this.hidden = !visible;
  }

  protected onKey(event: KeyboardEvent): void {
    const visible = this.tabs.filter((tab) => tab.enabled && tab.show);
    const index = visible.findIndex((tab) => tab.buttonId === (event.target as HTMLElement).id);
    const rtl = getComputedStyle(this.element).direction === 'rtl';
    const moves: Record<string, number> = {
      ArrowRight: rtl ? -1 : 1,
      ArrowLeft: rtl ? 1 : -1,
      ArrowDown: 1,
      ArrowUp: -1,
    };

    if (event.key in moves) {
      event.preventDefault();
      const next = visible[(index + moves[event.key] + visible.length) % visible.length];
      document.getElementById(next.buttonId)?.focus();
    } else if (event.key === ' ') {
      event.preventDefault();
      (event.target as HTMLElement).click();
    }
  }

  /** A tab stands where its element does, whenever it joined. */
  private inOrder(): CoreMainTabComponent[] {
    const order = Array.from(this.element.querySelectorAll('core-main-tab'), ({ id }) => id);

    return [...this.tabs].sort((a, b) => order.indexOf(a.id) - order.indexOf(b.id));
  }

  private show(tab: CoreMainTabComponent): void {
    // Going back from the tab whose button has the focus takes the focus along.
    if (this.selected && document.activeElement?.id === this.selected.buttonId) {
      document.getElementById(tab.buttonId)?.focus();
    }
    this.selected?.setSelected(false);
    this.selected = tab;
    tab.setSelected(true);
    // The user goes back first from what was opened in this tab, whenever that was.
    this.history.moveToEnd(document.getElementById(tab.id)!);
  }

  /** Going back leads to the tab that was left, but never twice to the same one. */
  private rememberWay(from: CoreMainTabComponent, to: CoreMainTabComponent): void {
    this.steps.get(to)?.remove();
    this.steps.delete(to);
    this.steps.get(from)?.remove();
    this.steps.set(
      from,
      this.history.add(() => {
        this.steps.delete(from);
        this.show(from);

        return true;
      }, this.element),
    );
  }
}
