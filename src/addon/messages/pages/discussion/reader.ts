import { inject } from '@angular/core';

import { isRefusal } from '@classes/errors';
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
  /** The site couldn't be asked, so that nobody knows how the user stands to the other one. */
  isUnsure?: boolean;
}

export interface AddonMessagesAnswer extends AddonMessagesMessagesRecord {
  place: AddonMessagesPlace;
  /** The site couldn't be asked for the messages, and none of them are stored. */
  isMissing?: boolean;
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

  /** @param known What the page shows already. It stays when the site can't be asked. */
  async readInfo(load: CoreLoad, known?: AddonMessagesInfo): Promise<AddonMessagesInfo> {
    return this.askForInfo(load).catch(async (error) => {
      if (known || isRefusal(error)) {
        throw error;
      }
      const { userId, conversationId, wanted } = this;
      const place = userId ? { userid: userId } : { conversationid: conversationId! };
      const title = wanted.title ?? (await this.messages.getName(place, load.siteId));

      // The user can write all the same. If the other one takes no messages from them, the site says so later.
      return { title, isUnsure: true };
    });
  }

  private async askForInfo({ siteId, preSets }: CoreLoad): Promise<AddonMessagesInfo> {
    const { userId, conversationId } = this;
    if (!this.messages.isGroupMessagingEnabled(this.site)) {
      const { fullname } = await this.messages.getUser(userId!, siteId, preSets);

      return { title: this.textUtils.escapeHTML(fullname) };
    }
    const place = conversationId ? { conversationid: conversationId } : { userid: userId! };
    const askForUser = (): Promise<AddonMessagesConversationMemberRecord> =>
      this.messages.getUser(userId!, siteId, preSets);
    // There may be no conversation yet, and on a slow site nobody is to wait for one answer after the other.
    const asked = conversationId ? undefined : askForUser();
    // Where there is one, nobody needs to know.
    asked?.catch(() => undefined);
    const conversation = await this.messages.getConversation(place, siteId, preSets);
    const otherMember = conversation ? undefined : await (asked ?? askForUser());

    return { conversation, otherMember, title: conversation?.name ?? this.textUtils.escapeHTML(otherMember!.fullname) };
  }

  /** Messages of two users are found by the other one, whether there is a conversation yet or not. */
  async findPlace(siteId: string, preSets: CoreSiteWSPreSets): Promise<AddonMessagesPlace> {
    const { conversationId, userId } = this;
    if (this.place) {
      return this.place;
    }
    const ownPlace = conversationId ? { conversationid: conversationId } : undefined;
    if (ownPlace && (this.wanted.isGroup || (await this.hasWork(ownPlace, siteId)))) {
      return ownPlace;
    }
    if (userId) {
      return { userid: userId };
    }
    const conversation = await this.messages.getConversation(ownPlace!, siteId, preSets).catch((error) => {
      if (isRefusal(error)) {
        throw error;
      }

      return undefined;
    });

    return conversation?.otherUser ? { userid: conversation.otherUser.id } : ownPlace!;
  }

  /** What was written before the device knew with whom the conversation is stays together. */
  private async hasWork(place: AddonMessagesPlace, siteId: string): Promise<boolean> {
    const [waiting, drafts] = await Promise.all([
      this.offline.getMessages(place, siteId),
      this.offline.getDrafts(syncIdOf(place), siteId),
    ]);

    return waiting.length + drafts.length > 0;
  }

  /** @param newestId Of the messages that are shown; 0 while there are none. */
  async readNewest({ siteId, preSets }: CoreLoad, newestId: number): Promise<AddonMessagesAnswer> {
    const place = await this.findPlace(siteId, preSets);
    const answer: AddonMessagesAnswer = await this.messages.getMessages(place, 0, siteId, preSets).then(
      (messages) => ({ ...messages, place }),
      (error) => {
        if (newestId || isRefusal(error)) {
          throw error;
        }

        // The user can write without having read what stands before.
        return { place, messages: [], members: [], canloadmore: false, unreadfrom: 0, isMissing: true };
      },
    );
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

    return answer;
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
