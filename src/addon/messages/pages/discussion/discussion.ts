import { Component, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';
import { Clipboard } from '@awesome-cordova-plugins/clipboard/ngx';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreRefusedError } from '@classes/errors';
import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreTalkComponent } from '@core/user/components/talk/talk';
import type { CoreTalkMessageComponent } from '@core/user/components/talk/talk-message';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { toPlainText } from '@providers/utils/html';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { AddonMessagesMessageList, type AddonMessagesShownMessage } from '../../classes/message-list';
import { AddonMessagesGroupPictureComponent } from '../../components/group-picture/group-picture';
import { AddonMessagesProvider } from '../../providers/messages';
import {
  type AddonMessagesOfflineMessage,
  AddonMessagesOfflineProvider,
  type AddonMessagesSentMessage,
  type AddonMessagesWork,
  placeOf,
  syncIdOf,
  textOf,
  toWork,
} from '../../providers/offline';
import { AddonMessagesSyncProvider } from '../../providers/sync';
import type {
  AddonMessagesConversationMemberRecord,
  AddonMessagesConversationRecord,
  AddonMessagesMessageRecord,
  AddonMessagesMessagesRecord,
  AddonMessagesPlace,
} from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    /** A conversation by its id, by the other user, or both. */
    AddonMessagesDiscussionPage: {
      conversationId?: number;
      userId?: number;
      /** A message that was found. */
      message?: number;
      showKeyboard?: boolean;
    };
  }
}

interface Info {
  conversation?: AddonMessagesConversationRecord;
  otherMember?: AddonMessagesConversationMemberRecord;
  title: string;
}

interface Messages extends AddonMessagesMessagesRecord {
  place: AddonMessagesPlace;
  waiting: AddonMessagesShownMessage[];
}

/** What stands at the foot: the form, or why there is none and what can be done about it. */
type FooterType = 'message' | 'blocked' | 'requestReceived' | 'requestSent' | 'requiresContact' | 'unable';

/** How many messages are asked for on the way to one that was found. */
const LONG_PAGE = 500;

/** How many pages of messages that came meanwhile are put in front of the newest one. */
const MOST_PAGES = 3;

/** A conversation with a user, a group or oneself. */
@Component({
  selector: 'page-addon-messages-discussion',
  imports: [
    AddonMessagesGroupPictureComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonButton,
    IonContent,
    IonFooter,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'discussion.html',
  styleUrl: 'discussion.scss',
})
export class AddonMessagesDiscussionPage implements OnDestroy, OnInit {
  @ViewChild(CoreTalkComponent) private talk?: CoreTalkComponent<AddonMessagesShownMessage>;

  private readonly params = inject(CoreNavParams<'AddonMessagesDiscussionPage'>).data;
  conversationId = this.params.conversationId;
  userId = this.params.userId;
  readonly showKeyboard = !!this.params.showKeyboard;
  /** The message that was found. */
  readonly foundId = this.params.message ?? 0;

  private readonly announcer = inject(CoreAnnouncer);
  private readonly clipboard = inject(Clipboard);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly messagesProvider = inject(AddonMessagesProvider);
  private readonly nav = inject(CoreNavController);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly offline = inject(AddonMessagesOfflineProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite()!;
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  readonly siteId = this.site.getId();
  readonly currentUserId = this.site.getUserId();
  readonly groupMessagingEnabled = this.messagesProvider.isGroupMessagingEnabled(this.site);
  readonly muteEnabled = this.messagesProvider.isMuteConversationEnabled(this.site);

  /** Whoever came from the profile of the other user isn't led there again. */
  readonly showInfo = this.nav.getPrevious()?.name !== 'CoreUserProfilePage';

  conversation?: AddonMessagesConversationRecord;
  /** Of an individual conversation. */
  otherMember?: AddonMessagesConversationMemberRecord;
  title = '';
  /** Who has written, by their ids. */
  readonly members: Record<number, AddonMessagesConversationMemberRecord> = {};
  readonly list = new AddonMessagesMessageList(
    (userId) => this.isGroup && userId !== this.currentUserId && !!this.members[userId],
  );
  loadMoreError = false;
  /** The first message that was new when the page was opened; -1 once the user has written. */
  unreadMessageFrom = 0;
  showDelete = false;
  messagesBeingSent = 0;
  isChangingFavourite = false;
  isChangingMute = false;
  /** What stands in the field. */
  text = '';
  private readonly form = new CoreForm<AddonMessagesWork, AddonMessagesSentMessage>({
    offline: inject(AddonMessagesOfflineProvider),
  });

  readonly info = new CoreLoader<Info>({
    fetch: ({ siteId, preSets }) => this.fetchInfo(siteId, preSets),
    invalidate: async (siteId) => this.place && this.messagesProvider.invalidateConversation(this.place, siteId),
    show: ({ conversation, otherMember, title }) => {
      this.conversation = conversation;
      this.conversationId ??= conversation?.id;
      this.otherMember = conversation?.otherUser ?? otherMember;
      this.title = title;
    },
    errorMessage: 'addon.messages.errorwhileretrievingmessages',
  });
  readonly content = new CoreLoader<Messages>({
    fetch: ({ siteId, preSets }) => this.fetchNewest(siteId, preSets),
    invalidate: async (siteId) => this.place && this.messagesProvider.invalidateMessages(this.place, siteId),
    show: (messages) => this.show(messages),
    errorMessage: 'addon.messages.errorwhileretrievingmessages',
  });

  /** Where the messages are, once that is known. */
  private place?: AddonMessagesPlace;
  private polling?: ReturnType<typeof setInterval>;
  private lastRead = 0;
  private hasShownFound = !this.foundId;
  private readonly observers = [
    // It is stored before it is sent, so what the user has written shows at once.
    this.events.on(
      CoreOfflineQueue.CHANGED,
      ({ component, syncId }) =>
        component === this.offline.component &&
        (!this.place || syncId === syncIdOf(this.place)) &&
        void this.content.load(),
      this.siteId,
    ),
    this.events.on(
      AddonMessagesSyncProvider.AUTO_SYNCED,
      ({ userId, conversationId }) => {
        if ((userId && userId === this.userId) || (conversationId && conversationId === this.conversationId)) {
          void this.content.reload();
        }
      },
      this.siteId,
    ),
    this.events.on(
      AddonMessagesProvider.MEMBER_INFO_CHANGED_EVENT,
      ({ userId }) => (userId === this.otherMember?.id || this.members[userId]) && this.fetchData(),
      this.siteId,
    ),
  ];

  get isGroup(): boolean {
    return this.conversation ? !this.conversation.otherUser : !!this.place && 'conversationid' in this.place;
  }

  get isSelf(): boolean {
    return this.userId === this.currentUserId;
  }

  get canDelete(): boolean {
    const [first] = this.list.messages;

    return !!first && !this.isSending(first);
  }

  get favouriteIcon(): string {
    return this.isChangingFavourite ? 'spinner' : 'fa-star';
  }

  get muteIcon(): string {
    if (this.isChangingMute) {
      return 'spinner';
    }

    return this.conversation?.ismuted ? 'volume-high' : 'volume-off';
  }

  get requestContactSent(): boolean {
    return !!this.otherMember?.contactrequestsent;
  }

  get requestContactReceived(): boolean {
    return !!this.otherMember?.contactrequestreceived;
  }

  get footerType(): FooterType {
    const { otherMember } = this;
    if (!otherMember) {
      return 'message';
    }
    if (otherMember.isblocked) {
      return 'blocked';
    }
    if (this.requestContactReceived) {
      return 'requestReceived';
    }
    if (otherMember.canmessage) {
      return 'message';
    }
    if (this.requestContactSent) {
      return 'requestSent';
    }

    return otherMember.requirescontact ? 'requiresContact' : 'unable';
  }

  ngOnInit(): void {
    document.addEventListener('visibilitychange', this.poll);
    void this.info.load();
    void this.content.load();
  }

  ionViewDidEnter(): void {
    this.setPolling();
  }

  ionViewWillLeave(): void {
    this.unsetPolling();
  }

  ngOnDestroy(): void {
    this.unsetPolling();
    document.removeEventListener('visibilitychange', this.poll);
    this.observers.forEach((observer) => observer.off());
  }

  async loadMore(done: () => void): Promise<void> {
    this.loadMoreError = false;
    try {
      const older = await this.messagesProvider.getMessages(this.place!, this.list.oldestId, this.siteId);
      this.takeMembers(older);
      this.list.addOlder(older);
    } catch {
      this.loadMoreError = true;
    } finally {
      done();
    }
  }

  /** On its way: until it is known whether it arrives, nothing is said of it. */
  isSending({ pending, item }: AddonMessagesShownMessage): boolean {
    return !!pending && !item?.problem && this.messagesBeingSent > 0;
  }

  stateOf(message: AddonMessagesShownMessage): CoreTalkMessageComponent['state'] {
    if (message.item?.isRefused) {
      return 'refused';
    }

    return message.pending && !this.isSending(message)
      ? 'waits'
      : message.id && message.id === this.foundId
        ? 'found'
        : undefined;
  }

  typed(text: string): void {
    this.text = text;
    if (this.form.isOpen) {
      this.form.value = toWork(placeOf(this.form.value), text);
      this.form.notice();
    }
  }

  async sendMessage(text: string): Promise<void> {
    this.hideUnreadLabel();
    this.messagesBeingSent++;
    try {
      const place = this.place ?? (await this.findPlace(this.siteId, { lastKnown: true }));
      this.talk?.scrollToEnd();
      await this.beginText(place);
      const work = toWork(place, text, this.conversation, crypto.randomUUID());
      const sending = this.form.post(work, toWork(place, ''));
      // The user may be writing the next one.
      this.typed(this.text);
      const sent = await sending;
      if (sent && !this.conversation) {
        void this.info.reload();
      }
    } catch (error) {
      // What the site refuses stands in the list, with the reason.
      if (!(error instanceof CoreRefusedError)) {
        this.typed([text, this.text].filter(Boolean).join('\n'));
        this.domUtils.showErrorModalDefault(error, 'addon.messages.messagenotsent', true);
      }
    } finally {
      this.messagesBeingSent--;
    }
  }

  async copyMessage({ text }: AddonMessagesShownMessage): Promise<void> {
    try {
      await this.clipboard.copy(toPlainText(text));
      this.domUtils.showToast('addon.messages.copied', true);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.offline.errorcopy', true);
    }
  }

  async deleteMessage(message: AddonMessagesShownMessage): Promise<void> {
    const { id, item } = message;
    try {
      await this.domUtils.showConfirm(
        this.translate.instant('addon.messages.deletemessageconfirmation'),
        undefined,
        this.translate.instant('core.delete'),
      );
      if (id) {
        await this.messagesProvider.deleteMessage(id, this.place!, this.siteId);
        this.list.drop(message);
      } else if (!(await this.offline.remove(item!))) {
        this.domUtils.showErrorModal('core.offline.sentmeanwhile', true);
      }
      await this.content.load();
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.messages.errordeletemessage', true);
    }
  }

  async viewInfo(): Promise<void> {
    let userId = this.otherMember?.id ?? this.userId;
    if (this.isGroup) {
      const { data } = await this.navigator.openModal('AddonMessagesConversationInfoPage', {
        conversationId: this.conversationId!,
      });
      userId = data as number | undefined;
    }
    if (userId) {
      await this.nav.push('CoreUserProfilePage', { userId });
    }
  }

  async blockUser(): Promise<void> {
    const { id, fullname } = this.otherMember!;
    await this.act(() => this.messagesProvider.blockUser(id, this.siteId), 'addon.messages.blockuserconfirm', fullname);
  }

  async unblockUser(): Promise<void> {
    await this.act(() => this.messagesProvider.unblockUser(this.otherMember!.id, this.siteId));
  }

  async createContactRequest(): Promise<void> {
    await this.act(() => this.messagesProvider.createContactRequest(this.otherMember!.id, this.siteId));
  }

  async confirmContactRequest(): Promise<void> {
    await this.act(() => this.messagesProvider.answerContactRequest(this.otherMember!.id, true, this.siteId));
  }

  async declineContactRequest(): Promise<void> {
    await this.act(() => this.messagesProvider.answerContactRequest(this.otherMember!.id, false, this.siteId));
  }

  async removeContact(): Promise<void> {
    const { id, fullname } = this.otherMember!;
    await this.act(
      () => this.messagesProvider.removeContact(id, this.siteId),
      'addon.messages.removecontactconfirm',
      fullname,
    );
  }

  async changeFavourite(done?: () => void): Promise<void> {
    const { id, isfavourite } = this.conversation!;
    this.isChangingFavourite = true;
    await this.change(() => this.messagesProvider.setFavourite(id, !isfavourite, this.siteId));
    this.isChangingFavourite = false;
    done?.();
  }

  async changeMute(done?: () => void): Promise<void> {
    const { id, ismuted } = this.conversation!;
    this.isChangingMute = true;
    await this.change(() => this.messagesProvider.setMuted(id, !ismuted, this.siteId));
    this.isChangingMute = false;
    done?.();
  }

  async deleteConversation(): Promise<void> {
    const isDeleted = await this.act(
      () => this.messagesProvider.deleteConversation(this.conversation!, this.siteId),
      'addon.messages.deleteconversationconfirm',
    );
    if (isDeleted) {
      await this.nav.remove(this, { force: false });
    }
  }

  toggleDelete(): void {
    this.showDelete = !this.showDelete;
  }

  hideUnreadLabel(): void {
    if (this.unreadMessageFrom > 0) {
      this.unreadMessageFrom = -1;
    }
  }

  /**
   * Does what changes the way to the other user, once the user has agreed.
   *
   * @param question Translation key.
   * @returns Whether it is done.
   */
  private async act(action: () => Promise<void>, question?: string, name?: string): Promise<boolean> {
    try {
      if (question) {
        await this.domUtils.showConfirm(this.translate.instant(question, { $a: name }));
      }
    } catch {
      return false;
    }
    const loading = this.domUtils.showModalLoading('core.sending', true);
    const isDone = await this.change(action);
    loading.dismiss();

    return isDone;
  }

  private async change(action: () => Promise<void>): Promise<boolean> {
    try {
      await action();

      return true;
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.messages.errorchange', true);

      return false;
    } finally {
      // After a refusal, too, something may be other than the user knows.
      await this.info.reload(true);
    }
  }

  private fetchData(): void {
    void this.info.reload();
    void this.content.reload();
  }

  private setPolling(): void {
    this.polling ??= setInterval(() => this.poll(), AddonMessagesProvider.POLL_INTERVAL);
  }

  private unsetPolling(): void {
    clearInterval(this.polling);
    this.polling = undefined;
  }

  private readonly poll = (): void => {
    if (!document.hidden) {
      // What comes from now on is read as it comes.
      this.unreadMessageFrom ||= -1;
      void this.content.reload(true);
    }
  };

  private async fetchInfo(siteId: string, preSets: CoreSiteWSPreSets): Promise<Info> {
    const { userId, conversationId } = this;
    if (!this.groupMessagingEnabled) {
      const { fullname } = await this.messagesProvider.getUser(userId!, siteId, preSets);

      return { title: this.textUtils.escapeHTML(fullname) };
    }
    const place = conversationId ? { conversationid: conversationId } : { userid: userId! };
    const conversation = await this.messagesProvider.getConversation(place, siteId, preSets);
    const otherMember = conversation ? undefined : await this.messagesProvider.getUser(userId!, siteId, preSets);

    return { conversation, otherMember, title: conversation?.name ?? this.textUtils.escapeHTML(otherMember!.fullname) };
  }

  /** Messages of two users are found by the other one, whether there is a conversation yet or not. */
  private async findPlace(siteId: string, preSets: CoreSiteWSPreSets): Promise<AddonMessagesPlace> {
    const { conversationId, userId } = this;
    if (this.place || userId) {
      return this.place ?? { userid: userId! };
    }
    const place = { conversationid: conversationId! };
    const conversation = await this.messagesProvider.getConversation(place, siteId, preSets);

    return conversation?.otherUser ? { userid: conversation.otherUser.id } : place;
  }

  private async fetchNewest(siteId: string, preSets: CoreSiteWSPreSets): Promise<Messages> {
    const place = await this.findPlace(siteId, preSets);
    const items = await this.offline.getMessages(place, siteId);
    const { newestId } = this.list;
    const answer: AddonMessagesMessagesRecord = await this.messagesProvider
      .getMessages(place, 0, siteId, preSets)
      .catch((error) => {
        if (newestId || !items.length || error instanceof CoreRefusedError) {
          throw error;
        }

        // Written without a connection, in a conversation that was never opened with one.
        return { messages: [], members: [], canloadmore: false, unreadfrom: 0 };
      });
    const addSince = async (id: number, mostPages: number, count?: number): Promise<void> => {
      for (let page = 0; page < mostPages && answer.canloadmore && answer.messages[0].id > id; page++) {
        const { id: before } = answer.messages[0];
        const older = await this.messagesProvider.getMessages(place, before, siteId, preSets, count);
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

    return { ...answer, place, waiting: items.map((item) => this.toMessage(item)) };
  }

  private toMessage(item: AddonMessagesOfflineMessage): AddonMessagesShownMessage {
    return {
      item,
      pending: true,
      clientid: item.work.clientid,
      useridfrom: this.currentUserId,
      timecreated: item.time,
      text: this.textUtils.typedToHtml(textOf(item.work)),
    };
  }

  private show(answer: Messages): void {
    const { newestId } = this.list;
    const other = this.otherMember && this.members[this.otherMember.id];
    const isFirst = !this.place;
    this.place = answer.place;
    if ('userid' in answer.place) {
      this.userId = answer.place.userid;
    }
    this.takeMembers(answer);
    this.list.update(answer, answer.waiting);

    if (!this.unreadMessageFrom && answer.unreadfrom) {
      this.unreadMessageFrom = answer.unreadfrom;
      this.scrollTo(this.unreadMessageFrom);
    }
    // What is stored may be older than the message.
    if (!this.hasShownFound && this.list.newestId >= this.foundId) {
      this.hasShownFound = true;
      this.scrollTo(this.foundId);
    }
    if (isFirst) {
      void this.beginText(answer.place);
    } else {
      this.announce(answer.messages.filter(({ id }) => id > newestId));
    }
    // The other one may have blocked the user, or answered a request. Without the information nobody can write here.
    if (this.info.error || (other && JSON.stringify(other) !== JSON.stringify(this.members[other.id]))) {
      void this.info.reload(true);
    }
    void this.markRead(answer);
  }

  /** Whoever has looked into another conversation goes on writing here. */
  private async beginText(place: AddonMessagesPlace): Promise<void> {
    if (this.form.isOpen) {
      return;
    }
    await this.form.begin({ value: toWork(place, '') });
    this.typed([textOf(this.form.value), this.text].filter(Boolean).join('\n'));
  }

  private takeMembers({ members }: AddonMessagesMessagesRecord): void {
    members.forEach((member) => (this.members[member.id] = member));
  }

  private announce(messages: AddonMessagesMessageRecord[]): void {
    messages
      .filter(({ useridfrom }) => useridfrom !== this.currentUserId)
      .forEach(({ useridfrom, text }) =>
        this.announcer.say(`${this.members[useridfrom]?.fullname ?? ''}: ${toPlainText(text)}`),
      );
  }

  private async markRead({ messages, unreadfrom, place }: Messages): Promise<void> {
    const last = messages.at(-1)?.id ?? 0;
    if (unreadfrom && last > this.lastRead && !document.hidden) {
      const before = this.lastRead;
      this.lastRead = last;
      // The next poll tries again.
      await this.messagesProvider.markRead(place, last, this.siteId).catch(() => (this.lastRead = before));
    }
  }

  private scrollTo(messageId: number): void {
    const message = this.list.messages.find(({ id }) => id === messageId);
    if (message) {
      // Its row is drawn first.
      setTimeout(() => this.talk?.scrollTo(message));
    }
  }
}
