import { Injectable } from '@angular/core';

import type { CorePageTarget } from '@classes/pages';
import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

export type CoreSettingsHandlerData = CorePageTarget<'page', 'params'> & {
  /** A translation key. */
  title: string;
  icon?: string;
  class?: string;
};

/** An entry of the settings list. */
export interface CoreSettingsHandler extends CoreDelegateHandler {
  getDisplayData(): CoreSettingsHandlerData;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreSettingsDelegate: CoreSettingsHandler;
  }
}

@Injectable({ providedIn: 'root' })
export class CoreSettingsDelegate extends CoreDelegate<CoreSettingsHandler> {
  constructor() {
    super('CoreSettingsDelegate');
  }

  /** The entries that are offered on the current site. */
  getHandlers(): CoreSettingsHandlerData[] {
    return Object.values(this.getEnabledHandlers()).map((handler) => handler.getDisplayData());
  }
}
