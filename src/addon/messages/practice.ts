import { type PracticeContext, PracticeError, definePractice } from '@site/practice';
import type { PracticeUser, PracticeWorld } from '@site/world';
import { summaryOf } from '@core/user/practice';

import {
  type PracticeConversation,
  type PracticeMessage,
  addConversation,
  addMessage,
  enterConversation,
  enterPlace,
  findIndividual,
  findUser,
  listConversations,
  messagingOf,
  otherMember,
  pair,
  unreadMessages,
  visibleMessages,
} from './practice/conversations';
import { discussionFunctions, forgetLaterMessages } from './practice/discussions';
import { areContacts, mayFind, mayWriteTo, memberRecord, privacyOf, setContacts } from './practice/people';
import type {
  AddonMessagesConversationRecord,
  AddonMessagesMessageRecord,
  AddonMessagesPreferencesRecord,
  AddonMessagesSection,
} from './server';

const MOST_AT_ONCE = 100;
const MOST_MESSAGES = 500;
const LONGEST_MESSAGE = 4096;
const SECTIONS: AddonMessagesSection[] = ['favourites', 'group', 'individual'];

export default definePractice({
  laterFunctions: [
    'core_message_answer_contact_request',
    'core_message_delete_conversation',
    'core_message_get_contact_requests',
    'core_message_get_conversation',
    'core_message_get_conversations',
    'core_message_get_members',
    'core_message_request_contact',
    'core_message_set_favourite',
    'core_message_set_muted',
  ],

  functions: {
    ...discussionFunctions,

    core_message_get_counts: (_, context) => {
      const count = (section: AddonMessagesSection) => {
        const conversations = listConversations(context, section);

        return {
          count: conversations.length,
          unread: conversations.filter((conversation) => unreadMessages(conversation, context.user.id).length).length,
        };
      };

      return {
        sections: { favourites: count('favourites'), group: count('group'), individual: count('individual') },
        newest: Math.max(
          0,
          ...listConversations(context).map((all) => visibleMessages(all, context.user.id).at(-1)?.id ?? 0),
        ),
        requests: partnersIn('requests', context).length,
      };
    },

    core_message_get_conversations: ({ section, ...part }, context) => {
      if (!SECTIONS.includes(section)) {
        throw new PracticeError('invalidparameter', 'There is no such section.');
      }
      const { items, canloadmore } = cut(listConversations(context, section), part);

      return { conversations: items.map((conversation) => conversationRecord(conversation, context)), canloadmore };
    },

    core_message_get_conversation: (place, context) => {
      const conversation = enterPlace(place, context);

      return conversation ? { conversation: conversationRecord(conversation, context) } : {};
    },

    core_message_get_members: ({ conversationid, ...part }, context) => {
      const members = [...enterConversation(conversationid, context).members].filter((id) => id !== context.user.id);
      const { users, canloadmore } = listUsers(members, part, context);

      return { members: users, canloadmore };
    },

    core_message_get_messages: ({ before, count, ...place }, context) => {
      const conversation = enterPlace(place, context);
      const older = conversation
        ? visibleMessages(conversation, context.user.id).filter(({ id }) => !before || id < before)
        : [];
      const messages = older.slice(-Math.min(count, MOST_MESSAGES));
      const other = conversation && otherMember(conversation, context.user.id);
      const authors = new Set(messages.map(({ useridfrom }) => useridfrom));
      if (other) {
        authors.add(other);
      }

      return {
        messages: messages.map((message) => messageRecord(message, context.user.id)),
        members: [...authors].map((id) => memberRecord(context.world.getUser(id)!, context)),
        canloadmore: messages.length < older.length,
        unreadfrom: (conversation && unreadMessages(conversation, context.user.id)[0]?.id) ?? 0,
      };
    },

    core_message_send_message: ({ text, clientid, ...place }, context) => {
      const { world, user } = context;
      const typed = String(text).trim();
      if (!typed || typed.length > LONGEST_MESSAGE) {
        throw new PracticeError('invalidmessage', `A message has between 1 and ${LONGEST_MESSAGE} characters.`);
      }
      const existing = enterPlace(place, context);
      const otherId = existing ? otherMember(existing, user.id) : (place as { userid: number }).userid;
      if (otherId !== undefined && !mayWriteTo(findUser(otherId, context), context)) {
        throw new PracticeError('cannotmessage', 'You can no longer write to this user.');
      }
      const conversation = existing ?? addConversation(world, [...new Set([user.id, Number(otherId)])]);
      const message = addMessage(world, conversation, user.id, toMarkup(typed));
      message.clientid = clientid;

      return { message: messageRecord(message, user.id), conversationid: conversation.id };
    },

    core_message_delete_message: ({ messageid }, context) => {
      const { conversations } = messagingOf(context.world);
      const conversation = conversations.find(({ messages }) => messages.some(({ id }) => id === messageid));
      enterConversation(conversation?.id ?? 0, context)
        .messages.find(({ id }) => id === messageid)!
        .deletedFor.add(context.user.id);

      return {};
    },

    core_message_delete_conversation: ({ conversationid }, context) => {
      const conversation = enterConversation(conversationid, context);
      if (otherMember(conversation, context.user.id) === undefined) {
        throw new PracticeError('nopermissions', 'The conversation of a group belongs to all of its members.');
      }
      conversation.messages.forEach(({ deletedFor }) => deletedFor.add(context.user.id));

      return {};
    },

    core_message_mark_read: ({ messageid, ...place }, context) => {
      const conversation = enterPlace(place, context);
      const before = conversation?.readUpTo.get(context.user.id) ?? 0;
      conversation?.readUpTo.set(context.user.id, Math.max(before, Number(messageid)));

      return {};
    },

    core_message_set_favourite: ({ conversationid, favourite }, context) => {
      enterConversation(conversationid, context).favouriteOf[favourite ? 'add' : 'delete'](context.user.id);

      return {};
    },

    core_message_set_muted: ({ conversationid, muted }, context) => {
      enterConversation(conversationid, context).mutedBy[muted ? 'add' : 'delete'](context.user.id);

      return {};
    },

    core_message_get_user: ({ userid }, context) => {
      const other = findUser(userid, context);
      const hasConversation = !!findIndividual(context.world, context.user.id, other.id);
      if (other.id !== context.user.id && !hasConversation && !mayFind(other, context) && !isKnown(other, context)) {
        throw new PracticeError('invaliduser', 'There is no such user.');
      }

      return { user: memberRecord(other, context) };
    },

    core_message_set_blocked: ({ userid, blocked }, context) => {
      const { world, user } = context;
      const other = findOther(userid, context);
      messagingOf(world).blocked[blocked ? 'add' : 'delete'](pair(user.id, other.id));
      if (blocked) {
        messagingOf(world).requests.delete(pair(other.id, user.id));
      }

      return {};
    },

    core_message_request_contact: ({ userid }, context) => {
      const { world, user } = context;
      const other = findOther(userid, context);
      const { requests, blocked } = messagingOf(world);
      if (!mayFind(other, context) || blocked.has(pair(user.id, other.id))) {
        throw new PracticeError('cannotrequestcontact', 'You can’t ask this user to be your contact.');
      }
      if (requests.has(pair(other.id, user.id))) {
        setContacts(world, user.id, other.id, true);
      } else if (!areContacts(world, user.id, other.id) && !requests.has(pair(user.id, other.id))) {
        requests.add(pair(user.id, other.id));
        world.notify(other.id, {
          useridfrom: user.id,
          subject: `${summaryOf(user, context).fullname} would like to contact you`,
          component: 'core',
          eventtype: 'messagecontactrequests',
          contexturl: `/message?userid=${user.id}`,
        });
      }

      return {};
    },

    core_message_answer_contact_request: ({ userid, accept }, context) => {
      const { world, user } = context;
      const other = findOther(userid, context);
      const { requests } = messagingOf(world);
      if (!requests.has(pair(other.id, user.id))) {
        throw new PracticeError('nosuchrequest', 'This user no longer asks to be your contact.');
      }
      if (accept) {
        setContacts(world, user.id, other.id, true);
      }
      requests.delete(pair(other.id, user.id));

      return {};
    },

    core_message_remove_contact: ({ userid }, context) => {
      setContacts(context.world, context.user.id, findOther(userid, context).id, false);

      return {};
    },

    core_message_get_contacts: (part, context) => listUsers(partnersIn('contacts', context), part, context),

    core_message_get_contact_requests: (part, context) => listUsers(partnersIn('requests', context), part, context),

    core_message_get_preferences: (_, { user }) => ({ preferences: preferencesOf(user) }),

    core_message_search_users: ({ search, contacts, ...part }, context) => {
      const { world, user } = context;
      const found = world.users
        .filter((other) => areContacts(world, user.id, other.id) === contacts && mayFind(other, context))
        .filter((other) => summaryOf(other, context).fullname.toLowerCase().includes(search.toLowerCase()))
        .map(({ id }) => id);
      const { users, canloadmore } = listUsers(found, part, context);

      return {
        users: users.map((other) => ({ ...other, conversationid: findIndividual(world, user.id, other.id)?.id })),
        canloadmore,
      };
    },

    core_message_search_messages: ({ search, ...part }, context) => {
      const { world, user } = context;
      const wanted = toMarkup(search).toLowerCase();
      const found = listConversations(context)
        .flatMap((conversation) =>
          visibleMessages(conversation, user.id)
            .filter(({ text }) =>
              text
                .replace(/<[^>]+>/g, '')
                .toLowerCase()
                .includes(wanted),
            )
            .map((message) => ({ conversation, message })),
        )
        .sort((a, b) => b.message.id - a.message.id);
      const { items, canloadmore } = cut(found, part);

      return {
        messages: items.map(({ conversation, message }) => {
          const shown = memberRecord(world.getUser(otherMember(conversation, user.id) ?? message.useridfrom)!, context);

          return {
            id: message.id,
            userid: shown.id,
            fullname: shown.fullname,
            profileimageurl: shown.profileimageurl,
            isblocked: shown.isblocked,
            conversationid: conversation.id,
            lastmessage: message.text,
            lastmessagedate: message.timecreated,
            sentfromcurrentuser: message.useridfrom === user.id,
          };
        }),
        canloadmore,
      };
    },
  },

  content(world, { isOlder }) {
    addConversations(world);
    if (isOlder) {
      forgetLaterMessages(world);
    }
  },
});

function cut<T>(all: T[], { from, count }: { from: number; count: number }): { items: T[]; canloadmore: boolean } {
  const end = from + Math.min(count, MOST_AT_ONCE);

  return { items: all.slice(from, end), canloadmore: all.length > end };
}

/** Users in the order of their names. */
function listUsers(ids: number[], part: { from: number; count: number }, context: PracticeContext) {
  const all = ids
    .map((id) => context.world.getUser(id)!)
    .sort((a, b) => a.firstname.localeCompare(b.firstname) || a.id - b.id);
  const { items, canloadmore } = cut(all, part);

  return { users: items.map((user) => memberRecord(user, context)), canloadmore };
}

/** Everybody who has the current user among the contacts, or asks for that. */
function partnersIn(kind: 'contacts' | 'requests', { world, user }: PracticeContext): number[] {
  return [...messagingOf(world)[kind]]
    .map((both) => both.split(' ').map(Number))
    .filter(([, to]) => to === user.id)
    .map(([from]) => from);
}

function findOther(userid: number, context: PracticeContext): PracticeUser {
  const other = findUser(userid, context);
  if (other.id === context.user.id) {
    throw new PracticeError('invaliduser', 'That is you.');
  }

  return other;
}

/** Whether the user has blocked another, has them among the contacts, or sees them in a conversation. */
function isKnown(other: PracticeUser, { world, user }: PracticeContext): boolean {
  const { blocked, contacts, requests, conversations } = messagingOf(world);

  return (
    blocked.has(pair(user.id, other.id)) ||
    contacts.has(pair(user.id, other.id)) ||
    requests.has(pair(other.id, user.id)) ||
    conversations.some(({ members }) => members.has(user.id) && members.has(other.id))
  );
}

function messageRecord(
  { id, useridfrom, text, timecreated, clientid }: PracticeMessage,
  userId: number,
): AddonMessagesMessageRecord {
  return { id, useridfrom, text, timecreated, ...(clientid && useridfrom === userId && { clientid }) };
}

function conversationRecord(
  conversation: PracticeConversation,
  context: PracticeContext,
): AddonMessagesConversationRecord {
  const { world, user, site } = context;
  const { id, name, subname = '', image, members, favouriteOf, mutedBy } = conversation;
  const otherId = otherMember(conversation, user.id);
  const otherUser = otherId === undefined ? undefined : memberRecord(world.getUser(otherId)!, context);
  const last = visibleMessages(conversation, user.id).at(-1);

  return {
    id,
    type: otherUser ? 1 : 2,
    name: name ?? toMarkup(otherUser!.fullname),
    subname,
    imageurl: image ? site.fileUrl(image) : '',
    membercount: members.size,
    isfavourite: favouriteOf.has(user.id),
    ismuted: mutedBy.has(user.id),
    isblocked: !!otherUser?.isblocked,
    unreadcount: unreadMessages(conversation, user.id).length,
    lastmessage: last?.text ?? '',
    lastmessagedate: last?.timecreated ?? 0,
    sentfromcurrentuser: last?.useridfrom === user.id,
    members: last ? [memberRecord(world.getUser(last.useridfrom)!, context)] : [],
    otherUser,
    showonlinestatus: !!otherUser?.showonlinestatus,
  };
}

function preferencesOf(user: PracticeUser): AddonMessagesPreferencesRecord {
  const preferencekey = 'message_provider_core_instantmessage';
  const checked = (state: string, name: string): boolean =>
    (user.preferences?.[`${preferencekey}_${state}`] ?? 'popup,email').split(',').includes(name);

  return {
    blocknoncontacts: Number(privacyOf(user)),
    disableall: !!user.disablesNotifications,
    components: [
      {
        displayname: 'Messages',
        notifications: [
          {
            displayname: 'Somebody writes to me',
            preferencekey,
            processors: Object.entries({ popup: 'Web', email: 'Email', airnotifier: 'Mobile' }).map(
              ([name, displayname]) => ({
                name,
                displayname,
                locked: false,
                lockedmessage: '',
                loggedin: { checked: checked('loggedin', name) },
                loggedoff: { checked: checked('loggedoff', name) },
              }),
            ),
          },
        ],
      },
    ],
  };
}

function toMarkup(typed: string): string {
  const references: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

  return typed.replace(/[&<>"]/g, (character) => references[character]).replace(/\r?\n/g, '<br>');
}

function addConversations(world: PracticeWorld): void {
  const [mina, ada, omar, lea, jonas] = ['mina', 'ada', 'omar', 'lea', 'jonas'].map((name) => world.getUser(name)!.id);

  // Whoever shares a course may write to each other.
  const { fullname: subname } = world.addCourse({ fullname: 'Laboratory practice' });

  const homework = addConversation(world, [mina, omar]);
  [
    [omar, 'Did you understand the third question?', 1.4],
    [mina, 'Half of it. The salt part I got.', 1.35],
    [omar, 'هل نلتقي غدًا في المكتبة؟', 0.2],
    [omar, 'I have the <strong>blue</strong> book with me.', 0.19],
  ].forEach(([from, text, days]) =>
    addMessage(world, homework, Number(from), String(text), world.inDays(-Number(days))),
  );

  const group = addConversation(world, [mina, omar, lea, jonas, ada], {
    name: 'Tuesday group',
    subname,
  });
  for (let day = 30; day > 0; day--) {
    [ada, lea, mina, omar].forEach((from, index) =>
      addMessage(world, group, from, `Day ${31 - day}, note ${index + 1}`, world.inDays(-day + index / 100)),
    );
  }

  // So long that no application may load or draw all of it.
  const circle = addConversation(world, [mina, omar, lea], { name: 'Reading circle' });
  for (let number = 1; number <= 10000; number++) {
    addMessage(world, circle, [mina, omar, lea][number % 3], `Page ${number}`, world.inDays(-400 + number / 30));
  }

  addMessage(world, addConversation(world, [mina]), mina, 'Bring the goggles on Thursday', world.inDays(-3));
  addMessage(world, addConversation(world, [ada, lea]), ada, 'Your essay is late. Is all well?', world.inDays(-1));
  setContacts(world, mina, omar, true);
  messagingOf(world).requests.add(pair(lea, mina));
}
