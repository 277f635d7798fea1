import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  ContentChild,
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

import { flag } from '@classes/flag';

import { CoreTabsComponent } from './tabs';

let lastId = 0;

/** One panel of `core-tabs`. Its content is a template, which is built when the tab is first selected and then kept. */
@Component({
  selector: 'core-tab',
  imports: [NgTemplateOutlet],
  template: `@if (loaded() && template) {
      <ng-container [ngTemplateOutlet]="template" />
    }
    <ng-content />`,
  styles: `
    :host {
      display: block;
      position: relative;
      height: 100%;
      overflow: auto;
    }
    :host([hidden]) {
      display: none;
    }
  `,
  host: {
    role: 'tabpanel',
    '[attr.title]': 'null',
    '[id]': 'id',
    '[attr.aria-labelledby]': "id + '-tab'",
    '[hidden]': '!selected()',
  },
})
export class CoreTabComponent implements OnInit, OnChanges, OnDestroy {
  /** Ready text of the label. */
  @Input() title?: string;
  @Input() icon?: string;
  @Input() badge?: string | number;
  @Input() badgeStyle?: string;
  @Input({ transform: flag }) enabled = true;
  /** Whether the tab has a label. */
  @Input({ transform: flag }) show = true;
  @Input() id = `core-tab-${++lastId}`;

  @Output() readonly tabSelect = new EventEmitter<void>();

  readonly selected = signal(false);
  /** The tab has been selected before. */
  readonly loaded = signal(false);
  readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  @ContentChild(TemplateRef) protected template?: TemplateRef<unknown>;

  private readonly tabs = inject(CoreTabsComponent);

  ngOnInit(): void {
    this.tabs.add(this);
  }

  ngOnChanges(): void {
    this.tabs.update();
  }

  ngOnDestroy(): void {
    this.tabs.remove(this);
  }
}
