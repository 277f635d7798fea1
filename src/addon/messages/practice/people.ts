import type { PracticeContext } from '@site/practice';
import type { PracticeUser, PracticeWorld } from '@site/world';
import { summaryOf } from '@core/user/practice';

import type { AddonMessagesConversationMemberRecord } from '../server';
import { messagingOf, pair } from './conversations';

/** Who may write to a user, as the user's preference "message_blocknoncontacts" has it. */
export const PRIVACY = { COURSE_MEMBERS: '0', ONLY_CONTACTS: '1', SITE: '2' };

export function privacyOf({ preferences }: PracticeUser): string {
  return preferences?.['message_blocknoncontacts'] ?? PRIVACY.COURSE_MEMBERS;
}

export function areContacts(world: PracticeWorld, one: number, other: number): boolean {
  return messagingOf(world).contacts.has(pair(one, other));
}

export function setContacts(world: PracticeWorld, one: number, other: number, are: boolean): void {
  const { contacts, requests } = messagingOf(world);
  [pair(one, other), pair(other, one)].forEach((both) => {
    contacts[are ? 'add' : 'delete'](both);
    requests.delete(both);
  });
}

export function shareCourse(world: PracticeWorld, one: number, other: number): boolean {
  return world.courses.some(({ participants }) => participants.has(one) && participants.has(other));
}

/** Whether one user may write to another now. The site asks this with every message, whatever an application shows. */
export function mayWriteTo(other: PracticeUser, { world, user }: Pick<PracticeContext, 'world' | 'user'>): boolean {
  const { blocked } = messagingOf(world);
  if (other.id === user.id) {
    return true;
  }
  if (
    other.deleted ||
    other.suspended ||
    blocked.has(pair(other.id, user.id)) ||
    blocked.has(pair(user.id, other.id))
  ) {
    return false;
  }

  return (
    !!user.isAdmin ||
    areContacts(world, user.id, other.id) ||
    privacyOf(other) === PRIVACY.SITE ||
    (privacyOf(other) === PRIVACY.COURSE_MEMBERS && shareCourse(world, user.id, other.id))
  );
}

/** Whether a search by name finds a user: those one shares a course with, has among the contacts, or may write to. */
export function mayFind(other: PracticeUser, context: PracticeContext): boolean {
  const { world, user } = context;

  return (
    !other.deleted &&
    other.id !== user.id &&
    !messagingOf(world).blocked.has(pair(other.id, user.id)) &&
    (shareCourse(world, user.id, other.id) || mayWriteTo(other, context))
  );
}

/** Says nothing of whom the other user has blocked: only that no message can be written. */
export function memberRecord(other: PracticeUser, context: PracticeContext): AddonMessagesConversationMemberRecord {
  const { world, user } = context;
  const { blocked, requests } = messagingOf(world);

  return {
    ...summaryOf(other, context),
    showonlinestatus: !other.deleted && areContacts(world, user.id, other.id),
    isonline: false,
    isblocked: blocked.has(pair(user.id, other.id)),
    iscontact: areContacts(world, user.id, other.id),
    canmessage: mayWriteTo(other, context),
    requirescontact: privacyOf(other) === PRIVACY.ONLY_CONTACTS,
    contactrequestsent: requests.has(pair(user.id, other.id)),
    contactrequestreceived: requests.has(pair(other.id, user.id)),
  };
}
