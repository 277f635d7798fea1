import {
  Component,
  ElementRef,
  Input,
  type OnChanges,
  type OnDestroy,
  type SimpleChanges,
  ViewChild,
  inject,
} from '@angular/core';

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
  `,
  host: {
    role: 'tabpanel',
    '[id]': 'id',
    '[attr.aria-labelledby]': 'buttonId',
    '[hidden]': '!selected',
  },
})
export class CoreMainTabComponent implements OnChanges, OnDestroy {
  @ViewChild(CoreNavComponent) private navComponent?: CoreNavComponent;

  @Input() root = '';
  @Input() rootParams: object = {};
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

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly tabs = inject(CoreMainTabs);

  constructor() {
    this.tabs.add(this);
  }

  get nav() {
    return this.navComponent?.nav;
  }

  ngOnChanges({ root }: SimpleChanges): void {
    // A tab without a button opens its page when it is asked to, and the same one again.
    if (root && !root.firstChange && this.show) {
      this.openRoot();
    }
  }

  openRoot(): void {
    if (this.root) {
      void this.nav?.setRootByName(this.root, this.rootParams);
    }
  }

  /** The pages that come and go with the tab ask whether they are on the screen, so it is shown or hidden at once. */
  setSelected(selected: boolean): void {
    if (!selected) {
      this.nav?.setShown(false);
    }
    this.selected = selected;
    this.element.hidden = !selected;
    if (selected) {
      this.nav?.setShown(true);
      this.created = true;
    }
  }

  ngOnDestroy(): void {
    this.tabs.remove(this);
  }
}
