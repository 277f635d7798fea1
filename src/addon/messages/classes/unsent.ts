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
  const rows: AddonMessagesListedConversation[] = conversations.map((conversation) => ({
    ...conversation,
    userid: conversation.otherUser?.id,
  }));

  for (const { work, time, isTaken } of items) {
    const place = placeOf(work);
    const isMeant = ({ id, otherUser }: AddonMessagesListedConversation): boolean =>
      'userid' in place ? otherUser?.id === place.userid : id === place.conversationid;
    let row = rows.find(isMeant);
    if (!row && !elsewhere.some(isMeant)) {
      // Its page of the list may never have been loaded, or nobody has written there before.
      const known = work.conversation ?? ('userid' in place ? describe(place.userid, people) : undefined);
      if (known && sectionOf(known) === section) {
        row = { ...known, userid: known.otherUser?.id };
        rows.push(row);
      }
    }
    // Something newer may have come since.
    if (row && (row.lastmessagedate ?? 0) <= time / 1000) {
      Object.assign(row, {
        lastmessage: toMarkup(textOf(work)),
        lastmessagedate: time / 1000,
        lastmessagepending: !isTaken,
        sentfromcurrentuser: true,
      });
    }
  }

  return rows.sort((a, b) => (b.lastmessagedate ?? 0) - (a.lastmessagedate ?? 0));
}

/** A conversation that isn't known, by the other user. */
function describe(userId: number, people: Map<number, CoreUserSummaryRecord>): AddonMessagesListedConversation {
  const otherUser = (people.get(userId) ?? { id: userId }) as AddonMessagesConversationRecord['otherUser'];

  return { type: 1, name: toMarkup(otherUser?.fullname ?? String(userId)), otherUser };
}

function toMarkup(text: string): string {
  return text.replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);
}
