import { Injectable } from '@angular/core';
import { BehaviorSubject, type Observable } from 'rxjs';

import type { CorePageTarget } from '@classes/pages';
import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

/** One entry of the main menu. The object is live: what the handler changes in it later is shown. */
export type CoreMainMenuHandlerData = CorePageTarget & {
  /** A translation key. */
  title: string;
  icon: string;
  class?: string;
  badge?: number | string;
  /** The entry has a place for a badge at all. */
  showBadge?: boolean;
  /** The badge is being worked out. */
  loading?: boolean;
  hide?: boolean;
};

export interface CoreMainMenuHandler extends CoreDelegateHandler {
  /** Higher stands further in front. */
  priority?: number;
  getDisplayData(): CoreMainMenuHandlerData;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreMainMenuDelegate: CoreMainMenuHandler;
  }
}

@Injectable({ providedIn: 'root' })
export class CoreMainMenuDelegate extends CoreDelegate<CoreMainMenuHandler> {
  private readonly list = new BehaviorSubject<CoreMainMenuHandlerData[]>([]);
  /**
   * By name. An entry keeps its object for as long as it is enabled, also with a new handler: its tab stays the same one,
   * with what is open there.
   */
  private readonly data = new Map<string, { handler: CoreMainMenuHandler; entry: CoreMainMenuHandlerData }>();

  constructor() {
    super('CoreMainMenuDelegate');
  }

  getHandlers(): Observable<CoreMainMenuHandlerData[]> {
    return this.list;
  }

  protected override enabledHandlersChanged(): void {
    const handlers = Object.values(this.getEnabledHandlers()).sort((a, b) => (b.priority ?? 0) - (a.priority ?? 0));

    const names = new Set(handlers.map(({ name }) => name));
    for (const name of this.data.keys()) {
      if (!names.has(name)) {
        this.data.delete(name);
      }
    }
    this.list.next(handlers.map((handler) => this.getData(handler)).filter((data) => !!data));
  }

  /** An entry that can't be shown doesn't take the others along. */
  private getData(handler: CoreMainMenuHandler): CoreMainMenuHandlerData | undefined {
    try {
      const known = this.data.get(handler.name);
      if (known?.handler === handler) {
        return known.entry;
      }
      const made = handler.getDisplayData();
      const entry = known ? Object.assign(known.entry, made) : made;
      this.data.set(handler.name, { handler, entry });

      return entry;
    } catch (error) {
      this.logger.error(`The entry "${handler.name}" can't be shown`, error);

      return undefined;
    }
  }
}
