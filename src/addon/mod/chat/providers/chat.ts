import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreUserProvider } from '@core/user/providers/user';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonModChatMessage, AddonModChatRecord, AddonModChatSession, AddonModChatUserRecord } from '../server';

/** What a quiet line says. */
export interface AddonModChatNotice {
  text: string;
  icon: string;
  /** It calls the user. */
  isForUser?: boolean;
}

/** A message as the screens show it. */
export interface AddonModChatMessageRecord extends AddonModChatMessage {
  userfullname?: string;
  profileimageurl?: string;
  /** Somebody has come or gone, in a session that is open, and in a past one. */
  system?: boolean;
  issystem?: boolean;
  /** A quiet line in the middle, in place of a bubble. */
  special?: boolean;
  notice?: AddonModChatNotice;
  showDate?: boolean;
  showUserData?: boolean;
  showTail?: boolean;
  /** Name of whoever is called. */
  beepWho?: string;
}

export interface AddonModChatSessionRecord extends Pick<AddonModChatSession, 'sessionend' | 'sessionstart'> {
  /** In seconds. */
  duration: number;
  /** Those that are shown at first. */
  sessionusers: AddonModChatSession['users'];
  allsessionusers: AddonModChatSession['users'];
}

/** How many people a session names at first. */
const FIRST_USERS = 4;

@Injectable({ providedIn: 'root' })
export class AddonModChatProvider {
  static readonly COMPONENT = 'AddonModChat';
  /** In milliseconds. */
  static readonly POLL_INTERVAL = 4000;

  private readonly sites = inject(CoreSitesProvider);
  private readonly users = inject(CoreUserProvider);

  async getChat(cmid: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonModChatRecord> {
    return (await this.sites.getSite(siteId)).read('mod_chat_get_chat', { cmid }, preSets);
  }

  async invalidateChat(cmid: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_chat_get_chat', { cmid });
  }

  /** @returns What names the user's session to the site. */
  async loginUser(chatId: number, siteId?: string): Promise<string> {
    return (await (await this.sites.getSite(siteId)).call('mod_chat_login_user', { chatid: chatId })).chatsid;
  }

  /** What a chat says now is never stored: an old answer would keep it silent. */
  async getLatestMessages(
    sessionId: string,
    lastTime: number,
    siteId?: string,
  ): Promise<{ messages: AddonModChatMessageRecord[]; chatnewlasttime?: number }> {
    const site = await this.sites.getSite(siteId);

    return site.call('mod_chat_get_latest_messages', { chatsid: sessionId, chatlasttime: lastTime });
  }

  /**
   * @param callid The same for each try with the same message, so that it arrives once.
   * @returns The id of the message.
   */
  async sendMessage(
    sessionId: string,
    message: string,
    beep: number | string | undefined,
    callid: string,
    siteId?: string,
  ): Promise<number> {
    const site = await this.sites.getSite(siteId);

    return (await site.call('mod_chat_send_message', { chatsid: sessionId, message, beep }, { callid })).messageid;
  }

  async getChatUsers(sessionId: string, siteId?: string): Promise<{ users: AddonModChatUserRecord[] }> {
    return (await this.sites.getSite(siteId)).call('mod_chat_get_users', { chatsid: sessionId });
  }

  /** Who has written each message. Those who can't be found have no name; what they wrote is there all the same. */
  async getMessagesUserData(
    messages: AddonModChatMessageRecord[],
    courseId: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<AddonModChatMessageRecord[]> {
    const people = new Map(
      await Promise.all(
        [...new Set(messages.map(({ userid }) => userid))].map(async (id) => {
          const user = await this.users.getProfile(id, courseId, true, siteId).catch(() => undefined);

          return [id, user] as const;
        }),
      ),
    );

    return messages.map((message) => {
      const user = people.get(message.userid);

      return { ...message, userfullname: user?.fullname ?? '', profileimageurl: user?.profileimageurl };
    });
  }

  /** @param showAll Also sessions in which nobody has answered. */
  async getSessions(
    chatId: number,
    groupId: number,
    showAll: boolean,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModChatSessionRecord[]> {
    const { sessions } = await (
      await this.sites.getSite(siteId)
    ).read('mod_chat_get_sessions', { chatid: chatId, groupid: groupId, showall: showAll }, preSets);

    return sessions.map(({ sessionstart, sessionend, users }) => ({
      sessionstart,
      sessionend,
      duration: sessionend - sessionstart,
      // A single name more takes no more room than the button would.
      sessionusers: users.length > FIRST_USERS + 1 ? users.slice(0, FIRST_USERS) : users,
      allsessionusers: users,
    }));
  }

  async invalidateSessions(chatId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_chat_get_sessions', { chatid: chatId });
  }

  async getSessionMessages(
    chatId: number,
    sessionStart: number,
    sessionEnd: number,
    groupId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModChatMessageRecord[]> {
    const { messages } = await (
      await this.sites.getSite(siteId)
    ).read(
      'mod_chat_get_session_messages',
      { chatid: chatId, groupid: groupId, sessionstart: sessionStart, sessionend: sessionEnd },
      preSets,
    );

    return messages;
  }

  async invalidateSessionMessages(
    chatId: number,
    sessionStart: number,
    groupId: number,
    siteId?: string,
  ): Promise<void> {
    await (
      await this.sites.getSite(siteId)
    ).invalidate('mod_chat_get_session_messages', { chatid: chatId, sessionstart: sessionStart, groupid: groupId });
  }
}
