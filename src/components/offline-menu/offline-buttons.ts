import { Component, EventEmitter, Input, Output } from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CoreTranslatePipe } from '@pipes/translate';
import type { CoreOfflineList } from '@providers/offline/offline-list';
import type { CoreOfflineItem } from '@providers/offline/queue';

import { CoreIconComponent } from '../icon/icon';

/** The end of an entry's header in a `CoreOfflineList`: deletes the entry, or brings it back while its deletion waits. */
@Component({
  selector: 'core-offline-buttons',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `@if (deletion) {
      @if (offline.isDeleting || restoresAlways) {
        <button
          type="button"
          class="core-icon-button core-danger"
          [attr.aria-label]="'core.restore' | translate"
          (click)="offline.undo(deletion)"
        >
          <core-icon name="undo" />
        </button>
      }
    } @else if (offline.isDeleting && canDelete) {
      <button
        type="button"
        class="core-icon-button core-danger"
        animate.enter="core-enter-right"
        [attr.aria-label]="'core.delete' | translate"
        (click)="delete.emit()"
      >
        <core-icon name="trash" />
      </button>
    }`,
  styles: `
    :host {
      display: contents;
    }
  `,
})
export class CoreOfflineButtonsComponent {
  @Input({ required: true }) offline!: CoreOfflineList<any, any>;
  /** Of an entry that the site has. */
  @Input() deletion?: CoreOfflineItem;
  @Input() canDelete = true;
  /** Otherwise only while entries are being deleted. */
  @Input({ transform: flag }) restoresAlways: Flag = false;

  @Output() readonly delete = new EventEmitter<void>();
}
