/*
 * Derives the answers for applications that know no conversations from the stored conversations,
 * so both views draw on one state. Both functions start from listConversations, and groups drop
 * out because otherMember yields undefined for them. Users leave as the member records of the
 * people file. A further function changes that shared state itself, so that groups and contact
 * requests are gone for later calls too.
 */
import type { Practice, PracticeContext } from '@site/practice';
import type { PracticeWorld } from '@site/world';

import type { AddonMessagesConversationMemberRecord } from '../server';
import { listConversations, messagingOf, otherMember, unreadMessages, visibleMessages } from './conversations';
import { areContacts, memberRecord } from './people';

/** What an application asks a site without conversations. */
export const discussionFunctions: Practice['functions'] = {
  core_message_get_discussions: (_, context) => ({
    discussions: listConversations(context)
      .filter((conversation) => otherMember(conversation, context.user.id) !== undefined)
      .map((conversation) => {
        const { user, world } = context;
        const other = memberRecord(world.getUser(otherMember(conversation, user.id)!)!, context);
        // There is a last message here: listConversations drops an individual conversation whose
        // newest visible message is missing, as its time then counts as 0.
        const { text, timecreated } = visibleMessages(conversation, user.id).at(-1)!;

        return {
          fullname: other.fullname,
          profileimageurl: other.profileimageurl,
          showonlinestatus: other.showonlinestatus,
          isonline: other.isonline,
          unread: unreadMessages(conversation, user.id).length > 0,
          message: { user: other.id, message: text, timecreated: timecreated * 1000 },
        };
      }),
  }),

  core_message_get_contact_lists: (_, context) => {
    const { user, world } = context;
    // Groups put undefined in this list, which equals no user's id below.
    const partners = listConversations(context).map((conversation) => otherMember(conversation, user.id));
    const others = world.users.filter(({ id }) => id !== user.id);

    return {
      contacts: others.filter(({ id }) => areContacts(world, user.id, id)).map(({ id }) => personRecord(id, context)),
      strangers: others
        .filter(({ id }) => partners.includes(id) && !areContacts(world, user.id, id))
        .map(({ id }) => personRecord(id, context)),
    };
  },
};

/** A site without conversations knows no groups and nobody who asks to be a contact. */
export function forgetLaterMessages(world: PracticeWorld): void {
  const messaging = messagingOf(world);
  // Replaces the array within the stored object, so whoever asks messagingOf later gets the
  // shorter list.
  messaging.conversations = messaging.conversations.filter(({ name }) => name === undefined);
  messaging.requests.clear();
}

function personRecord(id: number, context: PracticeContext): AddonMessagesConversationMemberRecord {
  const user = context.world.getUser(id)!;

  // Spreading false adds nothing, so the picture is overwritten just for deleted users.
  return { ...memberRecord(user, context), ...(user.deleted && { profileimageurl: undefined }) };
}
