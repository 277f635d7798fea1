import { Injectable, inject } from '@angular/core';

import { CoreRefusedError } from '@classes/errors';
import type { CoreSiteEvent } from '@classes/events';
import { CoreEventsProvider } from '@providers/events';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import { AddonMessagesProvider } from './messages';
import {
  AddonMessagesOfflineProvider,
  type AddonMessagesSentMessage,
  type AddonMessagesWork,
  placeOf,
  placeOfSyncId,
  textOf,
} from './offline';

export interface AddonMessagesSynced {
  /** Of a group. */
  conversationId?: number;
  /** The other user, of any other conversation. */
  userId?: number;
  warnings: string[];
}

/** Sends the messages that wait on the device. */
@Injectable({ providedIn: 'root' })
export class AddonMessagesSyncProvider extends CoreSyncBaseProvider<AddonMessagesWork, string> {
  /** The background has sent what waited in a conversation. */
  static readonly AUTO_SYNCED = 'addon_messages_auto_synced' as CoreSiteEvent<AddonMessagesSynced>;

  protected readonly offline = inject(AddonMessagesOfflineProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly messages = inject(AddonMessagesProvider);

  async send(work: AddonMessagesWork, { siteId, write }: CoreOfflineSending): Promise<AddonMessagesSentMessage> {
    const place = placeOf(work);
    try {
      const sent = await write('core_message_send_message', { ...place, text: textOf(work), clientid: work.clientid });
      await this.messages.keepSent(place, sent, siteId);

      return sent;
    } catch (error) {
      if (error instanceof CoreRefusedError) {
        // The other user may have blocked the writer, which changes more than this message.
        await this.messages.checkPlace(place, siteId);
      }
      throw error;
    }
  }

  override async withdraw(
    work: AddonMessagesWork,
    { message }: AddonMessagesSentMessage,
    { siteId, write }: CoreOfflineSending,
  ): Promise<void> {
    await write('core_message_delete_message', { messageid: message.id });
    await this.messages.dropDeleted(message.id, placeOf(work), siteId);
  }

  async describe(work: AddonMessagesWork, siteId: string): Promise<CoreOfflineDescription> {
    const place = placeOf(work);

    return {
      name: await this.messages.getName(place, siteId),
      text: textOf(work),
      link: 'userid' in place ? `/message?userid=${place.userid}` : `/message?id=${place.conversationid}`,
    };
  }

  override autoSynced(syncId: string, siteId: string): void {
    const place = placeOfSyncId(syncId);
    // The user has been told of what was refused, so there is nothing left to warn of.
    this.events.trigger(
      AddonMessagesSyncProvider.AUTO_SYNCED,
      'userid' in place
        ? { userId: place.userid, warnings: [] }
        : { conversationId: place.conversationid, warnings: [] },
      siteId,
    );
  }
}
