import {
  Component,
  EventEmitter,
  Input,
  type OnChanges,
  type OnDestroy,
  type OnInit,
  Output,
  inject,
  numberAttribute,
} from '@angular/core';

import { type Flag, flag, flagOn } from '@classes/flag';

import { CoreContextMenuComponent } from './context-menu';

/** One action of a `core-context-menu`. It shows nothing where it stands. */
@Component({
  selector: 'core-context-menu-item',
  template: '',
  host: { hidden: '' },
})
export class CoreContextMenuItemComponent implements OnInit, OnChanges, OnDestroy {
  /** Ready text, which may hold markup. */
  @Input() content = '';
  @Input() iconDescription?: string;
  @Input() ariaDescription?: string;
  /** "spinner" shows that the action is at work. */
  @Input() iconAction?: string;
  @Input({ transform: flag }) iconSlash: Flag = false;
  @Input() ariaAction?: string;
  /** The item opens this address instead of emitting `action`. */
  @Input() href?: string;
  @Input({ transform: flag }) captureLink: Flag = false;
  /** "yes" or "no", or a flag. */
  @Input({ transform: (value?: string | boolean) => (typeof value === 'boolean' ? (value ? 'yes' : 'no') : value) })
  autoLogin?: string;
  /** Off: the list stays open until the handler of `action` calls the function that it is given. */
  @Input({ transform: flagOn }) closeOnClick: Flag = true;
  /** The highest comes first. */
  @Input({ transform: numberAttribute }) priority = 0;
  @Input() badge?: string | number;
  @Input() badgeClass?: string;
  @Input({ transform: flag }) hidden: Flag = false;

  @Output() readonly action = new EventEmitter<() => void>();
  /** The list has closed after this item was chosen. */
  @Output() readonly onClosed = new EventEmitter<void>();

  private readonly menu = inject(CoreContextMenuComponent);

  ngOnInit(): void {
    this.menu.addItem(this);
  }

  ngOnChanges(): void {
    this.menu.itemsChanged();
  }

  ngOnDestroy(): void {
    this.menu.removeItem(this);
  }
}
