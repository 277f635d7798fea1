import { Injectable } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';
import type { CoreOfflineItem } from '@providers/offline/queue';

import type { AddonMessagesConversationRecord, AddonMessagesMessageRecord, AddonMessagesPlace } from '../server';

interface MessageWork {
  /** The site gives it back with the message: what has arrived is known by it, also when the answer was lost. */
  clientid: string;
  /** As it was when the user wrote, for lists that can't ask the site. */
  conversation?: AddonMessagesConversationRecord;
}

/** A message to a group. */
export interface AddonMessagesGroupWork extends MessageWork {
  conversationid: number;
  /** As it was typed, as is `smallmessage`. */
  text: string;
}

/** A message to one user, whether they have a conversation yet or not: what is written before and after keeps its order. */
export interface AddonMessagesUserWork extends MessageWork {
  touserid: number;
  smallmessage: string;
}

export type AddonMessagesWork = AddonMessagesGroupWork | AddonMessagesUserWork;
export type AddonMessagesOfflineMessage = CoreOfflineItem<AddonMessagesWork>;

export interface AddonMessagesSentMessage {
  message: AddonMessagesMessageRecord;
  conversationid: number;
}

/** Keeps the messages on the device that the site doesn't have yet. */
@Injectable({ providedIn: 'root' })
export class AddonMessagesOfflineProvider extends CoreOfflineBaseProvider<
  AddonMessagesWork,
  string,
  AddonMessagesSentMessage
> {
  readonly component = 'AddonMessages';
  protected syncIdOf = (work: AddonMessagesWork): string => syncIdOf(placeOf(work));

  /** Those of a group by the id of its conversation, others by the user whom they are for. */
  getMessages(place: AddonMessagesPlace, siteId?: string): Promise<AddonMessagesOfflineMessage[]> {
    return this.getItems(syncIdOf(place), siteId);
  }
}

export function placeOf(work: AddonMessagesWork): AddonMessagesPlace {
  return 'touserid' in work ? { userid: work.touserid } : { conversationid: work.conversationid };
}

export function textOf(work: AddonMessagesWork): string {
  return 'touserid' in work ? work.smallmessage : work.text;
}

/** @param text As it was typed. */
export function toWork(
  place: AddonMessagesPlace,
  text: string,
  conversation?: AddonMessagesConversationRecord,
  clientid = '',
): AddonMessagesWork {
  return 'userid' in place
    ? { clientid, touserid: place.userid, smallmessage: text, conversation }
    : { clientid, conversationid: place.conversationid, text, conversation };
}

/** Messages wait for each other only within one conversation. */
export function syncIdOf(place: AddonMessagesPlace): string {
  return 'userid' in place ? `user ${place.userid}` : `conversation ${place.conversationid}`;
}

export function placeOfSyncId(syncId: string): AddonMessagesPlace {
  const [kind, id] = syncId.split(' ');

  return kind === 'user' ? { userid: Number(id) } : { conversationid: Number(id) };
}
