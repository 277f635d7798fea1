import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  ContentChild,
  type DoCheck,
  ElementRef,
  EventEmitter,
  Input,
  type OnChanges,
  type OnDestroy,
  type OnInit,
  Output,
  TemplateRef,
  inject,
  signal,
} from '@angular/core';

import { type Flag, flag, flagOn } from '@classes/flag';

import { CoreTabsComponent } from './tabs';

let lastId = 0;

/** One panel of `core-tabs`. Its content is a template, which is built when the tab is first selected and then kept. */
@Component({
  selector: 'core-tab',
  imports: [NgTemplateOutlet],
  template: `@if ((loaded() || tabs.allOpen()) && template) {
      <ng-container [ngTemplateOutlet]="template" />
    }
    <ng-content />`,
  styles: `
    :host {
      display: block;
      position: relative;
      height: 100%;
      overflow-y: auto;
    }
    :host(.core-tab-grows) {
      height: auto;
      overflow: visible;
    }
  `,
  host: {
    role: 'tabpanel',
    '[attr.title]': 'null',
    '[id]': 'id',
    '[attr.aria-labelledby]': "id + '-tab'",
    '[hidden]': '!selected() && !tabs.allOpen()',
    '[class.core-tab-grows]': 'tabs.parentScrollable',
    // The keyboard scrolls only what can have the focus.
    '[attr.tabindex]': 'scrolls ? 0 : null',
    // The focus alone may have come by itself.
    '(click)': 'tabs.use(this)',
    '(input)': 'tabs.use(this)',
  },
})
export class CoreTabComponent implements DoCheck, OnInit, OnChanges, OnDestroy {
  /** Ready text of the label. */
  @Input() title?: string;
  @Input() icon?: string;
  @Input() badge?: string | number;
  @Input() badgeStyle?: string;
  @Input({ transform: flagOn }) enabled: Flag = true;
  /** Whether the tab has a label. */
  @Input({ transform: flag }) show: Flag = true;
  @Input() id = `core-tab-${++lastId}`;

  @Output() readonly tabSelect = new EventEmitter<void>();
  /** The same, under the name that templates of sites know. */
  @Output() readonly ionSelect = this.tabSelect;

  readonly selected = signal(false);
  /** The tab has been selected before. */
  readonly loaded = signal(false);
  /** Where the page's content scrolls the tabs: how far it was scrolled when this one was left. */
  scrollTop = 0;
  readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  @ContentChild(TemplateRef) protected template?: TemplateRef<unknown>;

  private readonly parent = inject(CoreTabComponent, { optional: true, skipSelf: true });
  protected readonly tabs = inject(CoreTabsComponent);
  /** By itself. A content area in it scrolls on its own, and would get no keys if the tab took the focus. */
  protected scrolls = false;

  /** Whether the user can see the tab: it may stand in a tab itself. */
  isShown(): boolean {
    return this.selected() && this.parent?.isShown() !== false;
  }

  ngOnInit(): void {
    this.tabs.add(this);
  }

  ngOnChanges(): void {
    // The other tabs get their values in the same pass.
    queueMicrotask(() => this.tabs.update());
  }

  ngDoCheck(): void {
    this.scrolls = !this.tabs.parentScrollable && !this.element.querySelector('ion-content');
  }

  /** Called by the bar. */
  open(): void {
    this.selected.set(true);
    this.loaded.set(true);
    this.tabSelect.emit();
  }

  ngOnDestroy(): void {
    this.tabs.remove(this);
  }
}
