import { Injectable } from '@angular/core';

import type { CorePageTarget } from '@classes/pages';
import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

/** An entry for the settings of one output, on the page with the notification preferences. */
export type AddonMessageOutputHandlerData = CorePageTarget & {
  /** A translation key. */
  label: string;
  icon: string;
  /** Higher stands further in front. */
  priority: number;
};

/** Gives an output of the site, such as push notifications, settings of its own. */
export interface AddonMessageOutputHandler extends CoreDelegateHandler {
  /** As the site names the output in the preferences. */
  processorName: string;
  getDisplayData(): AddonMessageOutputHandlerData;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    AddonMessageOutputDelegate: AddonMessageOutputHandler;
  }
}

@Injectable({ providedIn: 'root' })
export class AddonMessageOutputDelegate extends CoreDelegate<AddonMessageOutputHandler> {
  protected override readonly handlerKey = 'processorName';

  constructor() {
    super('AddonMessageOutputDelegate');
  }

  getDisplayData({ name }: { name: string }): AddonMessageOutputHandlerData | undefined {
    return this.getEnabledHandler(name)?.getDisplayData();
  }
}
