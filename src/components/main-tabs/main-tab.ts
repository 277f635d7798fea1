import { Component, Input, type OnDestroy, ViewChild, inject } from '@angular/core';

import { CoreNavComponent } from '../nav/nav';
import { CoreMainTabs } from './registry';

let lastId = 0;

/** One tab of the main menu. It holds a stack of its own, made when the tab is first selected. */
@Component({
  selector: 'core-main-tab',
  imports: [CoreNavComponent],
  template: `@if (created && root) {
      <core-nav [root]="root" [rootParams]="rootParams" />
    }
    <div class="nav-decor"></div>`,
  styles: `
    :host {
      position: absolute;
      inset: 0;
    }
    :host([hidden]) {
      display: none;
    }
  `,
  host: {
    role: 'tabpanel',
    '[id]': 'id',
    '[attr.aria-labelledby]': 'buttonId',
    '[hidden]': '!selected',
  },
})
export class CoreMainTabComponent implements OnDestroy {
  @ViewChild(CoreNavComponent) private navComponent?: CoreNavComponent;

  @Input() set root(page: string) {
    if (this.created && this.page && page && page !== this.page) {
      void this.navComponent?.nav.setRoot(page, this.rootParams);
    }
    this.page = page;
  }
  get root(): string {
    return this.page;
  }
  @Input() rootParams: Record<string, unknown> = {};
  @Input() tabTitle = '';
  @Input() tabIcon = '';
  @Input() tabBadge?: number | string;
  @Input() enabled = true;
  @Input() show = true;

  readonly id = `core-main-tab-${++lastId}`;
  readonly buttonId = `${this.id}-button`;
  selected = false;
  /** The tab has been selected before. */
  created = false;

  private page = '';
  private readonly tabs = inject(CoreMainTabs);

  constructor() {
    this.tabs.add(this);
  }

  get nav() {
    return this.navComponent?.nav;
  }

  ngOnDestroy(): void {
    this.tabs.remove(this);
  }
}
