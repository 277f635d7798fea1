import { Injectable, inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import type { CoreSite, CoreSiteWSPreSets } from '@classes/site';
import { isSame } from '@classes/versions';
import { CoreEventsProvider } from '@providers/events';
import type { CoreListPart } from '@providers/loader/list-loader';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { escapeMarkup } from '@providers/utils/html';

import type {
  AddonMessagesConversationMemberRecord,
  AddonMessagesConversationRecord,
  AddonMessagesCountsRecord,
  AddonMessagesDiscussionRecord,
  AddonMessagesFoundUserRecord,
  AddonMessagesMessageSearchResultRecord,
  AddonMessagesMessagesRecord,
  AddonMessagesPlace,
  AddonMessagesPreferencesRecord,
  AddonMessagesSection,
} from '../server';
import { type AddonMessagesOfflineMessage, type AddonMessagesSentMessage, placeOf } from './offline';

export interface AddonMessagesMemberChange {
  userId: number;
  userBlocked?: boolean;
  userUnblocked?: boolean;
}

/** Names a conversation for lists, which may know it by either id. With neither, it may be any. */
export interface AddonMessagesConversationChange {
  conversationId?: number;
  userId?: number;
}

type Users = CoreListPart<AddonMessagesConversationMemberRecord>;

/** The first page of a conversation's messages, which is what polls ask for and what stays for the time offline. */
const NEWEST = { before: 0, count: 50 };
/** Whoever opens a conversation again is to see at once what has come meanwhile. */
const CHANGES_OFTEN: CoreSiteWSPreSets = { updateFrequency: 1000 };
/** Somebody may have written it just now. What was found before is there for the time offline. */
const ASKS_SITE: CoreSiteWSPreSets = { getFromCache: false };

/** Conversations, and the people one talks to. */
@Injectable({ providedIn: 'root' })
export class AddonMessagesProvider {
  static readonly POLL_INTERVAL = 10000;
  static readonly USERS_PER_PAGE = 50;

  static readonly MESSAGE_PRIVACY_COURSEMEMBER = 0;
  static readonly MESSAGE_PRIVACY_ONLYCONTACTS = 1;
  static readonly MESSAGE_PRIVACY_SITE = 2;
  static readonly MESSAGE_CONVERSATION_TYPE_INDIVIDUAL = 1;
  static readonly MESSAGE_CONVERSATION_TYPE_GROUP = 2;
  static readonly NOTIFICATION_PREFERENCES_KEY = 'message_provider_core_instantmessage';

  /** An entry of the lists that sites without conversations have is to be opened: the user's id, or nothing with 0. */
  static readonly SPLIT_VIEW_LOAD_EVENT = 'addon_messages_split_view_load' as CoreSiteEvent<{
    discussion: number;
    /** A message that was found. */
    message?: number;
    /** The list has chosen it by itself, which only shows beside it. */
    onlyWithSplitView?: boolean;
  }>;
  /** The user has blocked somebody, asked them to be a contact, and the like. */
  static readonly MEMBER_INFO_CHANGED_EVENT =
    'addon_messages_member_changed' as CoreSiteEvent<AddonMessagesMemberChange>;
  static readonly CONTACT_REQUESTS_COUNT_EVENT = 'addon_messages_contact_requests_count' as CoreSiteEvent<{
    count: number;
  }>;
  /** A conversation has another last message, mark or read state, or is gone. */
  static readonly CONVERSATION_CHANGED_EVENT =
    'addon_messages_conversation_changed' as CoreSiteEvent<AddonMessagesConversationChange>;

  private readonly events = inject(CoreEventsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  /** By site, as the lists know them. */
  private readonly lastCounts = new Map<string, AddonMessagesCountsRecord>();

  /** Without it the site has only discussions between two users. */
  isGroupMessagingEnabled(site = this.sites.getCurrentSite()): boolean {
    return !!site?.wsAvailable('core_message_get_conversations');
  }

  isMuteConversationEnabled(site = this.sites.getCurrentSite()): boolean {
    return !!site?.wsAvailable('core_message_set_muted');
  }

  async getConversations(
    section: AddonMessagesSection,
    from: number,
    count: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<{ conversations: AddonMessagesConversationRecord[]; canloadmore: boolean }> {
    const site = await this.sites.getSite(siteId);

    const answer = await site.read('core_message_get_conversations', { section, from, count }, preSets);
    answer.conversations.forEach(nameAfterUser);

    return answer;
  }

  async getCounts(siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonMessagesCountsRecord> {
    return (await this.sites.getSite(siteId)).read('core_message_get_counts', {}, preSets);
  }

  async invalidateConversations(siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all([
      site.invalidate('core_message_get_conversations'),
      site.invalidate('core_message_get_discussions'),
      site.invalidate('core_message_get_counts'),
    ]);
  }

  /** What stands for conversations on a site that has none. */
  async getDiscussions(siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonMessagesDiscussionRecord[]> {
    return (await (await this.sites.getSite(siteId)).read('core_message_get_discussions', {}, preSets)).discussions;
  }

  /** The people on such a site whom the user knows, by kind. */
  async getContactLists(
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<Record<string, AddonMessagesConversationMemberRecord[]>> {
    return (await this.sites.getSite(siteId)).read('core_message_get_contact_lists', {}, preSets);
  }

  /**
   * Asks the site whether others have written, and tells the screens when they have.
   *
   * @param isBehindOwn The user has just done something, which the screens know: only what is unread besides is news.
   */
  async checkForChanges(siteId: string, isBehindOwn = false): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const before =
      this.lastCounts.get(siteId) ?? (await this.getCounts(siteId, { lastKnown: true }).catch(() => undefined));
    await site.invalidate('core_message_get_counts');
    const counts = await this.getCounts(siteId);
    this.lastCounts.set(siteId, counts);
    if (isBehindOwn ? !!before && newIn(counts) > newIn(before) : !isSame(counts, before)) {
      await Promise.all([
        site.invalidate('core_message_get_conversations'),
        site.invalidate('core_message_get_discussions'),
        site.invalidate('core_message_get_contact_requests'),
      ]);
      this.events.trigger(AddonMessagesProvider.CONVERSATION_CHANGED_EVENT, {}, siteId);
      this.events.trigger(AddonMessagesProvider.CONTACT_REQUESTS_COUNT_EVENT, { count: counts.requests }, siteId);
    }
  }

  /** @returns Nothing when the two users have no conversation yet. */
  async getConversation(
    place: AddonMessagesPlace,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonMessagesConversationRecord | undefined> {
    const site = await this.sites.getSite(siteId);

    const isMeant = ({ id, otherUser }: AddonMessagesConversationRecord): boolean =>
      'userid' in place ? otherUser?.id === place.userid : id === place.conversationid;
    const { conversation } = await site.readOrFind('core_message_get_conversation', place, preSets, async () => {
      const lists = await site.getStoredAnswers('core_message_get_conversations');
      const listed = lists.flatMap(({ conversations }) => conversations).find(isMeant);

      return listed && { conversation: listed };
    });
    if (conversation) {
      nameAfterUser(conversation);
    }

    return conversation;
  }

  /** Unsent messages with their conversations as they are now: one may have been starred since. The site isn't asked. */
  async withConversations(
    items: AddonMessagesOfflineMessage[],
    siteId: string,
  ): Promise<AddonMessagesOfflineMessage[]> {
    const site = await this.sites.getSite(siteId);

    return Promise.all(
      items.map(async (item) => {
        const place = placeOf(item.work);
        const known = (await site.getStoredAnswer('core_message_get_conversation', place))?.conversation;
        if (!known) {
          return item;
        }
        nameAfterUser(known);

        return { ...item, work: { ...item.work, conversation: known } };
      }),
    );
  }

  async getMembers(
    conversationid: number,
    from: number,
    count: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<{ members: AddonMessagesConversationMemberRecord[]; canloadmore: boolean }> {
    const site = await this.sites.getSite(siteId);

    return site.read('core_message_get_members', { conversationid, from, count }, preSets);
  }

  async invalidateMembers(conversationid: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all([
      site.invalidate('core_message_get_members', { conversationid }),
      site.invalidate('core_message_get_conversation', { conversationid }),
    ]);
  }

  /** @param before Id of the oldest message that is known; 0 for the newest ones. */
  async getMessages(
    place: AddonMessagesPlace,
    before = 0,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
    count = NEWEST.count,
  ): Promise<AddonMessagesMessagesRecord> {
    const site = await this.sites.getSite(siteId);

    return site.read('core_message_get_messages', { ...place, before, count }, { ...CHANGES_OFTEN, ...preSets });
  }

  /** The newest ones, which others may have added to. */
  async invalidateMessages(place: AddonMessagesPlace, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_message_get_messages', { ...place, ...NEWEST });
  }

  /** What belongs to a conversation, and the lists that name it. */
  async invalidateConversation(place: AddonMessagesPlace, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all([
      site.invalidate('core_message_get_messages', place),
      // The same one may be stored under the other id.
      site.invalidate('core_message_get_conversation'),
      'userid' in place && site.invalidate('core_message_get_user', place),
      this.invalidateConversations(site.getId()),
    ]);
  }

  /** Takes a message that the site has accepted into what is stored of its conversation. */
  async keepSent(place: AddonMessagesPlace, { message }: AddonMessagesSentMessage, siteId: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.amendWsCache('core_message_get_messages', { ...place, ...NEWEST }, ({ messages }) => {
      if (!messages.some(({ id }) => id === message.id)) {
        messages.push(message);
      }
    });
    await this.conversationChanged(place, site);
  }

  async deleteMessage(messageid: number, place: AddonMessagesPlace, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('core_message_delete_message', { messageid });
    await this.dropDeleted(messageid, place, site.getId());
  }

  async dropDeleted(messageId: number, place: AddonMessagesPlace, siteId: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.amendWsCache('core_message_get_messages', place, (answer) => {
      answer.messages = answer.messages.filter(({ id }) => id !== messageId);
    });
    await this.conversationChanged(place, site);
  }

  /** @param messageid The last message that the user has seen. */
  async markRead(place: AddonMessagesPlace, messageid: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('core_message_mark_read', { ...place, messageid });
    await site.amendWsCache('core_message_get_messages', place, (answer) => (answer.unreadfrom = 0));
    await this.conversationChanged(place, site);
  }

  async setFavourite(conversationid: number, favourite: boolean, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('core_message_set_favourite', { conversationid, favourite });
    await this.amendConversation(conversationid, { isfavourite: favourite }, site);
    await this.conversationChanged({ conversationid }, site);
  }

  async setMuted(conversationid: number, muted: boolean, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('core_message_set_muted', { conversationid, muted });
    await this.amendConversation(conversationid, { ismuted: muted }, site);
    await this.conversationChanged({ conversationid }, site);
  }

  /** Others keep it. What they write later begins it again. */
  async deleteConversation({ id, otherUser }: AddonMessagesConversationRecord, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('core_message_delete_conversation', { conversationid: id });
    const place = otherUser ? { userid: otherUser.id } : { conversationid: id };
    await site.amendWsCache('core_message_get_messages', place, (answer) => {
      Object.assign(answer, { messages: [], canloadmore: false });
    });
    await this.conversationChanged(place, site);
  }

  async getUser(
    userid: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonMessagesConversationMemberRecord> {
    return (await (await this.sites.getSite(siteId)).read('core_message_get_user', { userid }, preSets)).user;
  }

  async blockUser(userid: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('core_message_set_blocked', { userid, blocked: true });
    await this.memberChanged({ userId: userid, userBlocked: true }, site);
  }

  async unblockUser(userid: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('core_message_set_blocked', { userid, blocked: false });
    await this.memberChanged({ userId: userid, userUnblocked: true }, site);
  }

  async createContactRequest(userid: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('core_message_request_contact', { userid });
    await this.memberChanged({ userId: userid }, site);
  }

  async answerContactRequest(userid: number, accept: boolean, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('core_message_answer_contact_request', { userid, accept });
    await this.memberChanged({ userId: userid }, site);
    // Whoever shows the number hears of it by an event.
    await this.getContactRequestsCount(site.getId()).catch(() => undefined);
  }

  async removeContact(userid: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('core_message_remove_contact', { userid });
    await this.memberChanged({ userId: userid }, site);
  }

  async getContactRequestsCount(siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<number> {
    const site = await this.sites.getSite(siteId);
    const { requests: count } = await this.getCounts(site.getId(), preSets);
    this.events.trigger(AddonMessagesProvider.CONTACT_REQUESTS_COUNT_EVENT, { count }, site.getId());

    return count;
  }

  async getContacts(from: number, count: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<Users> {
    const site = await this.sites.getSite(siteId);
    const { users, canloadmore } = await site.read('core_message_get_contacts', { from, count }, preSets);

    return { items: users, canLoadMore: canloadmore };
  }

  /** Who would like to be a contact of the user. */
  async getContactRequests(
    from: number,
    count: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<Users> {
    const site = await this.sites.getSite(siteId);
    const { users, canloadmore } = await site.read('core_message_get_contact_requests', { from, count }, preSets);

    return { items: users, canLoadMore: canloadmore };
  }

  async invalidateContacts(siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all([
      site.invalidate('core_message_get_contacts'),
      site.invalidate('core_message_get_contact_lists'),
      site.invalidate('core_message_get_contact_requests'),
      site.invalidate('core_message_get_counts'),
    ]);
  }

  /** @param contacts Among the contacts, or among everybody else. */
  async searchUsers(
    search: string,
    contacts: boolean,
    from: number,
    count: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreListPart<AddonMessagesFoundUserRecord>> {
    const site = await this.sites.getSite(siteId);
    const params = { search, contacts, from, count };
    const { users, canloadmore } = await site.read('core_message_search_users', params, { ...preSets, ...ASKS_SITE });

    return { items: users, canLoadMore: canloadmore };
  }

  async searchMessages(
    search: string,
    from: number,
    count: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreListPart<AddonMessagesMessageSearchResultRecord>> {
    const site = await this.sites.getSite(siteId);
    const params = { search, from, count };
    const { messages, canloadmore } = await site.read('core_message_search_messages', params, {
      ...preSets,
      ...ASKS_SITE,
    });

    return { items: messages, canLoadMore: canloadmore };
  }

  /** Each call gives a record of its own, which a form may change. */
  async getMessagePreferences(
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonMessagesPreferencesRecord> {
    return (await (await this.sites.getSite(siteId)).read('core_message_get_preferences', {}, preSets)).preferences;
  }

  async invalidateMessagePreferences(siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_message_get_preferences');
  }

  /** Site text: what the user calls a conversation; also without a connection. */
  async getName(place: AddonMessagesPlace, siteId: string): Promise<string> {
    const site = await this.sites.getSite(siteId);
    const name =
      'userid' in place
        ? escapeMarkup((await site.findPerson(place.userid))?.fullname ?? '')
        : await this.getConversation(place, siteId, { lastKnown: true }).then(
            (conversation) => conversation?.name,
            () => '',
          );

    return name || this.translate.instant('addon.messages.messages');
  }

  /** The site has refused a message: screens have to ask again how the user stands to the other one. */
  async checkPlace(place: AddonMessagesPlace, siteId: string): Promise<void> {
    if ('userid' in place) {
      await this.memberChanged({ userId: place.userid }, await this.sites.getSite(siteId));
    } else {
      await this.invalidateConversation(place, siteId);
    }
  }

  private async amendConversation(
    conversationId: number,
    change: Partial<AddonMessagesConversationRecord>,
    site: CoreSite,
  ): Promise<void> {
    await site.amendWsCache('core_message_get_conversations', {}, ({ conversations }) =>
      conversations.filter(({ id }) => id === conversationId).forEach((known) => Object.assign(known, change)),
    );
    await site.amendWsCache('core_message_get_conversation', {}, ({ conversation }) => {
      if (conversation?.id === conversationId) {
        Object.assign(conversation, change);
      }
    });
  }

  private async conversationChanged(place: AddonMessagesPlace, site: CoreSite): Promise<void> {
    await this.invalidateConversation(place, site.getId());
    this.events.trigger(
      AddonMessagesProvider.CONVERSATION_CHANGED_EVENT,
      'userid' in place ? { userId: place.userid } : { conversationId: place.conversationid },
      site.getId(),
    );
    void this.checkForChanges(site.getId(), true).catch(() => undefined);
  }

  private async memberChanged(change: AddonMessagesMemberChange, site: CoreSite): Promise<void> {
    await Promise.all([
      this.invalidateConversation({ userid: change.userId }, site.getId()),
      // They may write in groups, too.
      site.invalidate('core_message_get_messages'),
      site.invalidate('core_message_get_members'),
      this.invalidateContacts(site.getId()),
      site.invalidate('core_message_search_users'),
    ]);
    this.events.trigger(AddonMessagesProvider.MEMBER_INFO_CHANGED_EVENT, change, site.getId());
    void this.checkForChanges(site.getId(), true).catch(() => undefined);
  }
}

/** Conversations with something new, and requests. */
export function newIn({ sections, requests }: AddonMessagesCountsRecord): number {
  return Object.values(sections).reduce((sum, { unread }) => sum + unread, requests);
}

/** A stored answer knows the newest name of the user, not that of the conversation. */
function nameAfterUser(conversation: AddonMessagesConversationRecord): void {
  if (conversation.otherUser) {
    conversation.name = escapeMarkup(conversation.otherUser.fullname);
  }
}
