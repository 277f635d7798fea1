import { Component, type Signal, inject } from '@angular/core';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import { CoreIconComponent } from '../icon/icon';
import type { CoreContextMenuItemComponent } from './context-menu-item';

/** The list that a context menu opens. */
@Component({
  selector: 'core-context-menu-popover',
  imports: [CoreIconComponent, IonSpinner],
  templateUrl: 'context-menu-popover.html',
  styleUrl: 'context-menu-popover.scss',
})
export class CoreContextMenuPopoverComponent {
  private readonly params = inject(CoreNavParams);
  private readonly popover = inject(CoreModalRef);

  readonly title = this.params.get<string | undefined>('title');
  readonly items = this.params.get<Signal<CoreContextMenuItemComponent[]>>('items');
  readonly uniqueId = this.params.get<string>('uniqueId');

  choose(item: CoreContextMenuItemComponent): void {
    const close = (): void => void this.popover.dismiss(item);

    if (item.href) {
      close();
    } else {
      item.action.emit(close);
      if (item.closeOnClick) {
        close();
      }
    }
  }
}
