import { inject } from '@angular/core';

import { CoreRefusedError } from '@classes/errors';
import type { CorePageParams } from '@classes/pages';
import type { CoreSiteWSPreSets } from '@classes/site';
import type { CoreOwnWorkAccess, CoreLoad } from '@providers/loader/loader';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { AddonMessagesProvider } from '../../providers/messages';
import {
  type AddonMessagesOfflineMessage,
  AddonMessagesOfflineProvider,
  syncIdOf,
  textOf,
} from '../../providers/offline';
import type {
  AddonMessagesConversationMemberRecord,
  AddonMessagesConversationRecord,
  AddonMessagesMessagesRecord,
  AddonMessagesPlace,
} from '../../server';
import { type AddonMessagesShownMessage, toShown } from '../../classes/message-list';

export interface AddonMessagesInfo {
  conversation?: AddonMessagesConversationRecord;
  otherMember?: AddonMessagesConversationMemberRecord;
  title: string;
}

export interface AddonMessagesAnswer extends AddonMessagesMessagesRecord {
  place: AddonMessagesPlace;
}

export interface AddonMessagesNewest extends AddonMessagesAnswer {
  /** What the user has written, and the answer doesn't know of yet. */
  own: AddonMessagesShownMessage[];
}

/** How many messages are asked for on the way to one that was found. */
const LONG_PAGE = 500;

/** How many pages of messages that came meanwhile are put in front of the newest one. */
const MOST_PAGES = 3;

/** Knows where the messages of a page are, and reads them. */
export class AddonMessagesReader {
  conversationId?: number;
  userId?: number;
  /** Where the messages are, once that is known. */
  place?: AddonMessagesPlace;
  /** The message that was found. */
  readonly foundId: number;
  hasShownFound: boolean;
  /** What the user has deleted here. */
  readonly deleted = new Set<number | undefined>();

  private readonly messages = inject(AddonMessagesProvider);
  private readonly offline = inject(AddonMessagesOfflineProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite()!;
  private readonly textUtils = inject(CoreTextUtilsProvider);

  constructor(private readonly wanted: CorePageParams['AddonMessagesDiscussionPage']) {
    this.conversationId = wanted.conversationId;
    this.userId = wanted.userId;
    this.foundId = wanted.message ?? 0;
    this.hasShownFound = !this.foundId;
  }

  async readInfo({ siteId, preSets }: CoreLoad): Promise<AddonMessagesInfo> {
    const { userId, conversationId } = this;
    if (!this.messages.isGroupMessagingEnabled(this.site)) {
      const { fullname } = await this.messages.getUser(userId!, siteId, preSets);

      return { title: this.textUtils.escapeHTML(fullname) };
    }
    const place = conversationId ? { conversationid: conversationId } : { userid: userId! };
    const conversation = await this.messages.getConversation(place, siteId, preSets);
    const otherMember = conversation ? undefined : await this.messages.getUser(userId!, siteId, preSets);

    return { conversation, otherMember, title: conversation?.name ?? this.textUtils.escapeHTML(otherMember!.fullname) };
  }

  /** Messages of two users are found by the other one, whether there is a conversation yet or not. */
  async findPlace(siteId: string, preSets: CoreSiteWSPreSets): Promise<AddonMessagesPlace> {
    const { conversationId, userId } = this;
    if (this.place || userId) {
      return this.place ?? { userid: userId! };
    }
    const place = { conversationid: conversationId! };
    if (this.wanted.isGroup) {
      return place;
    }
    const conversation = await this.messages.getConversation(place, siteId, preSets);

    return conversation?.otherUser ? { userid: conversation.otherUser.id } : place;
  }

  /** @param newestId Of the messages that are shown; 0 while there are none. */
  async readNewest({ siteId, preSets }: CoreLoad, newestId: number): Promise<AddonMessagesAnswer> {
    const place = await this.findPlace(siteId, preSets);
    const answer: AddonMessagesMessagesRecord = await this.messages
      .getMessages(place, 0, siteId, preSets)
      .catch(async (error) => {
        const isNew = newestId || error instanceof CoreRefusedError;
        if (isNew || !(await this.offline.getMessages(place, siteId)).length) {
          throw error;
        }

        // Written without a connection, in a conversation that was never opened with one.
        return { messages: [], members: [], canloadmore: false, unreadfrom: 0 };
      });
    const addSince = async (id: number, mostPages: number, count?: number): Promise<void> => {
      for (let page = 0; page < mostPages && answer.canloadmore && answer.messages[0].id > id; page++) {
        const { id: before } = answer.messages[0];
        const older = await this.messages.getMessages(place, before, siteId, preSets, count);
        answer.messages.unshift(...older.messages);
        answer.members.push(...older.members);
        answer.canloadmore = older.canloadmore;
      }
    };
    if (!this.hasShownFound) {
      // Without a connection the conversation opens at its end.
      await addSince(this.foundId, Infinity, LONG_PAGE).catch(() => undefined);
    } else if (newestId) {
      // More may have come than one answer holds. Whoever was away for long begins at the newest.
      await addSince(newestId, MOST_PAGES);
    }

    return { ...answer, place };
  }

  /** With what the user has written. */
  async addOwnWork(answer: AddonMessagesAnswer, work: CoreOwnWorkAccess): Promise<AddonMessagesNewest> {
    const items = await work.getItems(this.offline, syncIdOf(answer.place));
    const own = items.map((item) => (item.isTaken ? toShown(item.answer.message) : this.toMessage(item)));

    return { ...answer, own: own.filter(({ id }) => !this.deleted.has(id)) };
  }

  private toMessage(item: AddonMessagesOfflineMessage): AddonMessagesShownMessage {
    return {
      item,
      pending: true,
      clientid: item.work.clientid,
      useridfrom: this.site.getUserId(),
      timecreated: item.time,
      text: this.textUtils.typedToHtml(textOf(item.work)),
    };
  }
}
