import { Injectable, signal } from '@angular/core';

import type { CoreContextMenuComponent } from './context-menu';

/** The menus on all screens, the oldest first. Those that meet in one header are offered as one. */
@Injectable({ providedIn: 'root' })
export class CoreContextMenus {
  readonly all = signal<readonly CoreContextMenuComponent[]>([]);

  add(menu: CoreContextMenuComponent): void {
    this.all.update((menus) => [...menus, menu]);
  }

  remove(menu: CoreContextMenuComponent): void {
    this.all.update((menus) => menus.filter((other) => other !== menu));
  }
}
