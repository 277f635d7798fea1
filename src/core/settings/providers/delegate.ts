import { Injectable } from '@angular/core';

import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

export interface CoreSettingsHandlerData {
  /** A translation key. */
  title: string;
  icon?: string;
  class?: string;
  page: string;
  params?: Record<string, unknown>;
}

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
