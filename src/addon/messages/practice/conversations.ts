import { PracticeError, type PracticeContext } from '@site/practice';
import type { PracticeUser, PracticeWorld } from '@site/world';

import type { AddonMessagesPlace, AddonMessagesSection } from '../server';

export interface PracticeMessage {
  id: number;
  useridfrom: number;
  /** Markup. */
  text: string;
  timecreated: number;
  clientid?: string;
  /** Users who have deleted it for themselves. */
  deletedFor: Set<number>;
}

export interface PracticeConversation {
  id: number;
  /** Groups have one. */
  name?: string;
  subname?: string;
  image?: string;
  members: Set<number>;
  messages: PracticeMessage[];
  favouriteOf: Set<number>;
  mutedBy: Set<number>;
  /** Id of the last message that a member has read. */
  readUpTo: Map<number, number>;
}

interface Messaging {
  conversations: PracticeConversation[];
  /** Each holds pairs, as "2 5": user 2 has blocked user 5, has asked them, has them among the contacts. */
  blocked: Set<string>;
  requests: Set<string>;
  contacts: Set<string>;
}

const messagings = new WeakMap<PracticeWorld, Messaging>();

/** What users of the site have written to each other, and how they stand to each other. */
export function messagingOf(world: PracticeWorld): Messaging {
  let messaging = messagings.get(world);
  if (!messaging) {
    messaging = { conversations: [], blocked: new Set(), requests: new Set(), contacts: new Set() };
    messagings.set(world, messaging);
  }

  return messaging;
}

export const pair = (from: number, to: number): string => `${from} ${to}`;

export function addConversation(
  world: PracticeWorld,
  members: number[],
  group: Pick<PracticeConversation, 'name' | 'subname' | 'image'> = {},
): PracticeConversation {
  const conversation: PracticeConversation = {
    ...group,
    id: world.nextId(),
    members: new Set(members),
    messages: [],
    favouriteOf: new Set(),
    mutedBy: new Set(),
    readUpTo: new Map(),
  };
  messagingOf(world).conversations.push(conversation);

  return conversation;
}

export function addMessage(
  world: PracticeWorld,
  conversation: PracticeConversation,
  useridfrom: number,
  text: string,
  timecreated = world.time,
): PracticeMessage {
  const message = { id: world.nextId(), useridfrom, text, timecreated, deletedFor: new Set<number>() };
  conversation.messages.push(message);
  // Who writes has seen what stands above.
  conversation.readUpTo.set(useridfrom, message.id);

  return message;
}

/** The conversation of two users, or of one with themselves. */
export function findIndividual(world: PracticeWorld, one: number, other: number): PracticeConversation | undefined {
  return messagingOf(world).conversations.find(
    ({ name, members }) =>
      name === undefined && members.size === new Set([one, other]).size && members.has(one) && members.has(other),
  );
}

/** A conversation, for its members. Others can't tell it from one that doesn't exist. */
export function enterConversation(id: number, { world, user }: PracticeContext): PracticeConversation {
  const conversation = messagingOf(world).conversations.find((candidate) => candidate.id === Number(id));
  if (!conversation?.members.has(user.id)) {
    throw new PracticeError('nosuchconversation', 'This conversation is not there, or you are not part of it.');
  }

  return conversation;
}

/** Nothing when the two users have no conversation yet. */
export function enterPlace(place: AddonMessagesPlace, context: PracticeContext): PracticeConversation | undefined {
  return 'conversationid' in place && place.conversationid
    ? enterConversation(place.conversationid, context)
    : findIndividual(context.world, context.user.id, findUser((place as { userid: number }).userid, context).id);
}

export function findUser(userid: number, { world }: PracticeContext): PracticeUser {
  const user = world.getUser(Number(userid));
  if (!user) {
    throw new PracticeError('invaliduser', 'There is no such user.');
  }

  return user;
}

export function otherMember({ members, name }: PracticeConversation, userId: number): number | undefined {
  return name === undefined ? ([...members].find((id) => id !== userId) ?? userId) : undefined;
}

export function visibleMessages({ messages }: PracticeConversation, userId: number): PracticeMessage[] {
  return messages.filter(({ deletedFor }) => !deletedFor.has(userId));
}

/** What others have written since the user read here. */
export function unreadMessages(conversation: PracticeConversation, userId: number): PracticeMessage[] {
  const last = conversation.readUpTo.get(userId) ?? 0;

  return visibleMessages(conversation, userId).filter(({ id, useridfrom }) => id > last && useridfrom !== userId);
}

/** A user's conversations, the one with the newest message first. Only groups show before anybody has written. */
export function listConversations(
  { world, user }: PracticeContext,
  section?: AddonMessagesSection,
): PracticeConversation[] {
  const newest = (conversation: PracticeConversation): number =>
    visibleMessages(conversation, user.id).at(-1)?.timecreated ?? 0;

  return messagingOf(world)
    .conversations.filter(({ members }) => members.has(user.id))
    .filter((conversation) => conversation.name !== undefined || newest(conversation))
    .filter((conversation) => !section || sectionOf(conversation, user.id) === section)
    .sort((a, b) => newest(b) - newest(a) || b.id - a.id);
}

function sectionOf({ favouriteOf, name }: PracticeConversation, userId: number): AddonMessagesSection {
  if (favouriteOf.has(userId)) {
    return 'favourites';
  }

  return name === undefined ? 'individual' : 'group';
}
