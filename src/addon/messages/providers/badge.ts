import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreMainMenuBadge } from '@core/mainmenu/classes/badge';

import { AddonMessagesProvider, newIn } from './messages';

/** Shows in the main menu in how many conversations there is something new, and how many users want to be contacts. */
@Injectable({ providedIn: 'root' })
export class AddonMessagesBadge extends CoreMainMenuBadge {
  private readonly messages = inject(AddonMessagesProvider);

  constructor() {
    super('AddonMessages', [
      AddonMessagesProvider.CONVERSATION_CHANGED_EVENT,
      AddonMessagesProvider.MEMBER_INFO_CHANGED_EVENT,
    ]);
  }

  protected checkForChanges(siteId: string): Promise<void> {
    return this.messages.checkForChanges(siteId);
  }

  protected async count(siteId: string, preSets: CoreSiteWSPreSets): Promise<number> {
    return newIn(await this.messages.getCounts(siteId, preSets));
  }
}
