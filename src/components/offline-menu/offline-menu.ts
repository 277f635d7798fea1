import { Component, Input } from '@angular/core';

import { CoreTranslatePipe } from '@pipes/translate';
import type { CoreLoader } from '@providers/loader/loader';
import type { CoreOfflineList } from '@providers/offline/offline-list';

import { CoreContextMenuComponent } from '../context-menu/context-menu';
import { CoreContextMenuItemComponent } from '../context-menu/context-menu-item';
import { CoreIconComponent } from '../icon/icon';
import { hasRefreshButton } from '../refresher/refresh-button';

/** The end of the bar above a `CoreOfflineList`: it shows what can be deleted, and refreshes the list or sends what waits. */
@Component({
  selector: 'core-offline-menu',
  imports: [CoreContextMenuComponent, CoreContextMenuItemComponent, CoreIconComponent, CoreTranslatePipe],
  template: `@if (canDelete) {
      <button
        type="button"
        class="core-icon-button"
        [attr.aria-label]="'core.delete' | translate"
        [attr.aria-pressed]="offline.isDeleting"
        (click)="offline.isDeleting = !offline.isDeleting"
      >
        <core-icon name="create" />
      </button>
    }
    <core-context-menu>
      @if (by.loaded && !offline.hasWaiting && !hasRefreshButton) {
        <core-context-menu-item
          iconAction="refresh"
          [priority]="100"
          [content]="'core.refresh' | translate"
          (action)="by.refresh()"
        />
      }
      @if (by.loaded && offline.hasWaiting) {
        <core-context-menu-item
          [priority]="100"
          [closeOnClick]="false"
          [iconAction]="offline.isSyncing ? 'spinner' : 'sync'"
          [content]="'core.settings.synchronizenow' | translate"
          (action)="offline.synchronise($event)"
        />
      }
    </core-context-menu>`,
  styles: `
    :host {
      display: flex;
    }
  `,
})
export class CoreOfflineMenuComponent {
  @Input({ required: true }) by!: CoreLoader<any, any, any>;
  @Input({ required: true }) offline!: CoreOfflineList<any, any>;
  @Input() canDelete?: boolean;

  protected readonly hasRefreshButton = hasRefreshButton();
}
