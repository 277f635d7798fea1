import type { CoreUserSummaryRecord } from '@core/user/server';

import { type AddonMessagesOfflineMessage, placeOf, textOf } from '../providers/offline';
import type { AddonMessagesConversationRecord, AddonMessagesSection } from '../server';

/** A conversation in a list. One that has only unsent messages has no id yet. */
export type AddonMessagesListedConversation = Pick<AddonMessagesConversationRecord, 'name'> &
  Partial<AddonMessagesConversationRecord> & {
    /** The other user, where there is one. */
    userid?: number;
    /** The last message is still on this device only. */
    lastmessagepending?: boolean;
  };

/** In which section a conversation stands. */
export function sectionOf({ isfavourite, type }: Partial<AddonMessagesConversationRecord>): AddonMessagesSection {
  if (isfavourite) {
    return 'favourites';
  }

  return type === 2 ? 'group' : 'individual';
}

/**
 * Shows messages that wait as the last ones of their conversations, the newest of which comes first.
 *
 * @param elsewhere Conversations of the other sections, as far as they are known.
 * @param people Who the unsent messages are for.
 */
export function withUnsent(
  section: AddonMessagesSection,
  conversations: AddonMessagesConversationRecord[],
  elsewhere: AddonMessagesConversationRecord[],
  items: AddonMessagesOfflineMessage[],
  people: Map<number, CoreUserSummaryRecord>,
): AddonMessagesListedConversation[] {
  const isElsewhere = (userId: number): boolean => elsewhere.some(({ otherUser }) => otherUser?.id === userId);
  const rows: AddonMessagesListedConversation[] = conversations.map((conversation) => ({
    ...conversation,
    userid: conversation.otherUser?.id,
  }));

  for (const { work, time } of items) {
    const place = placeOf(work);
    let row = rows.find(({ id, userid }) =>
      'userid' in place ? userid === place.userid : id === place.conversationid,
    );
    if (!row && 'userid' in place && section === 'individual' && !isElsewhere(place.userid)) {
      const otherUser = people.get(place.userid);
      row = { type: 1, userid: place.userid, name: toMarkup(otherUser?.fullname ?? String(place.userid)) };
      row.otherUser = otherUser as AddonMessagesConversationRecord['otherUser'];
      rows.push(row);
    } else if (!row && 'conversation' in work && work.conversation && sectionOf(work.conversation) === section) {
      row = { ...work.conversation };
      rows.push(row);
    }
    if (row) {
      Object.assign(row, {
        lastmessage: toMarkup(textOf(work)),
        lastmessagedate: time / 1000,
        lastmessagepending: true,
        sentfromcurrentuser: true,
      });
    }
  }

  return rows.sort((a, b) => (b.lastmessagedate ?? 0) - (a.lastmessagedate ?? 0));
}

function toMarkup(text: string): string {
  return text.replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);
}
