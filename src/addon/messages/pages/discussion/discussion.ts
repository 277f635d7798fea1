import { type AfterViewChecked, Component, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreRefusedError } from '@classes/errors';
import { Clipboard } from '@platform/plugins';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreTalkComponent } from '@core/user/components/talk/talk';
import type { CoreTalkMessageComponent } from '@core/user/components/talk/talk-message';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreLoader } from '@providers/loader/loader';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonMessagesMessageList, type AddonMessagesShownMessage } from '../../classes/message-list';
import { AddonMessagesGroupPictureComponent } from '../../components/group-picture/group-picture';
import { AddonMessagesProvider } from '../../providers/messages';
import {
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
import { AddonMessagesActions } from './actions';
import {
  type AddonMessagesAnswer,
  type AddonMessagesInfo,
  type AddonMessagesNewest,
  AddonMessagesReader,
} from './reader';

declare module '@classes/pages' {
  interface CorePageParams {
    /** A conversation by its id, by the other user, or both. */
    AddonMessagesDiscussionPage: {
      conversationId?: number;
      userId?: number;
      /** The conversation is one of several people. */
      isGroup?: boolean;
      /** A message that was found. */
      message?: number;
      showKeyboard?: boolean;
      /** Site text: its name, for as long as the site hasn't answered. */
      title?: string;
    };
  }
}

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
export class AddonMessagesDiscussionPage implements AfterViewChecked, OnDestroy, OnInit {
  @ViewChild(CoreTalkComponent) private talk?: CoreTalkComponent<AddonMessagesShownMessage>;
  /** The message to go to, once its row has been drawn. */
  private wanted?: AddonMessagesShownMessage;

  private readonly filters = inject(CoreFilterProvider);
  private readonly params = inject(CoreNavParams<'AddonMessagesDiscussionPage'>).data;
  readonly showKeyboard = !!this.params.showKeyboard;

  private readonly announcer = inject(CoreAnnouncer);
  private readonly clipboard = inject(Clipboard);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly messagesProvider = inject(AddonMessagesProvider);
  private readonly nav = inject(CoreNavController);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly offline = inject(AddonMessagesOfflineProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite()!;
  private readonly sync = inject(AddonMessagesSyncProvider);
  private readonly translate = inject(CoreTranslateProvider);
  readonly siteId = this.site.getId();
  readonly currentUserId = this.site.getUserId();
  readonly groupMessagingEnabled = this.messagesProvider.isGroupMessagingEnabled(this.site);
  readonly muteEnabled = this.messagesProvider.isMuteConversationEnabled(this.site);

  /** Whoever came from the profile of the other user isn't led there again. */
  readonly showInfo = this.nav.getPrevious()?.name !== 'CoreUserProfilePage';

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
  syncIcon = 'sync';
  private readonly form = new CoreForm<AddonMessagesWork, AddonMessagesSentMessage>({
    offline: inject(AddonMessagesOfflineProvider),
  });
  /** What was typed before the form had begun. */
  private earlyText = '';

  private readonly reader = new AddonMessagesReader(this.params);
  readonly info: CoreLoader<AddonMessagesInfo> = new CoreLoader<AddonMessagesInfo>({
    fetch: (load) => this.reader.readInfo(load, this.info.value),
    invalidate: async (siteId) => this.place && this.messagesProvider.invalidateConversation(this.place, siteId),
    onShown: ({ conversation }) => (this.reader.conversationId ??= conversation?.id),
    errorMessage: 'addon.messages.errorwhileretrievingmessages',
  });
  readonly content = new CoreLoader<AddonMessagesNewest, unknown, AddonMessagesAnswer>({
    fetch: (load) => this.reader.readNewest(load, this.list.newestId),
    addOwnWork: (answer, work) => this.reader.addOwnWork(answer, work),
    invalidate: async (siteId) => this.place && this.messagesProvider.invalidateMessages(this.place, siteId),
    onShown: (messages) => this.show(messages),
    errorMessage: 'addon.messages.errorwhileretrievingmessages',
  });
  protected readonly actions = new AddonMessagesActions(this.info);

  private polling?: ReturnType<typeof setInterval>;
  private lastRead = 0;
  private wasMissing = false;
  private readonly observers = [
    this.events.on(
      AddonMessagesProvider.MEMBER_INFO_CHANGED_EVENT,
      ({ userId }) => (userId === this.otherMember?.id || this.members[userId]) && this.fetchData(),
      this.siteId,
    ),
  ];

  /** What stands in the field. The same text may be finished and sent on another page, so the form alone knows it. */
  get text(): string {
    return this.form.isOpen ? textOf(this.form.value) : this.earlyText;
  }

  get conversationId(): number | undefined {
    return this.reader.conversationId;
  }

  get userId(): number | undefined {
    return this.reader.userId;
  }

  get conversation(): AddonMessagesConversationRecord | undefined {
    return this.info.value?.conversation;
  }

  get otherMember(): AddonMessagesConversationMemberRecord | undefined {
    return this.actions.otherMember;
  }

  get title(): string {
    return this.info.value?.title ?? this.params.title ?? '';
  }

  private get place(): AddonMessagesPlace | undefined {
    return this.reader.place;
  }

  get isGroup(): boolean {
    return this.conversation ? !this.conversation.otherUser : !!this.place && 'conversationid' in this.place;
  }

  get isSelf(): boolean {
    return (this.otherMember?.id ?? this.userId) === this.currentUserId;
  }

  /** Nobody can say what stands before what the user writes now. */
  get isMissing(): boolean {
    return !!this.content.value?.isMissing;
  }

  get canDelete(): boolean {
    const [first] = this.list.messages;

    return !!first && !this.isSending(first);
  }

  get hasWaiting(): boolean {
    return this.list.messages.some((message) => this.stateOf(message) === 'waits');
  }

  ngOnInit(): void {
    document.addEventListener('visibilitychange', this.poll);
    void this.info.load();
    void this.content.load();
  }

  ngAfterViewChecked(): void {
    const { talk, wanted } = this;
    if (talk && wanted) {
      this.wanted = undefined;
      talk.scrollTo(wanted);
    }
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
      : message.id && message.id === this.reader.foundId
        ? 'found'
        : undefined;
  }

  typed(text: string): void {
    if (this.form.isOpen) {
      this.form.value = toWork(placeOf(this.form.value), text);
      this.form.noticeChanges();
    } else {
      this.earlyText = text;
    }
  }

  async sendMessage(text: string): Promise<void> {
    this.hideUnreadLabel();
    this.messagesBeingSent++;
    try {
      const place = this.place ?? (await this.reader.findPlace(this.siteId, { lastKnown: true }));
      this.talk?.scrollToEnd();
      await this.beginText(place);
      const work = toWork(place, text, this.conversation, crypto.randomUUID());
      // The user may be writing the next one.
      const next = this.text;
      const sending = this.form.post(work, toWork(place, ''));
      this.typed(next);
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

  /** @param done Closes the menu, which shows until then that something is at work. */
  async synchronise(done: () => void): Promise<void> {
    this.syncIcon = 'spinner';
    await this.sync.synchronise(syncIdOf(this.place!), true, this.siteId);
    this.syncIcon = 'sync';
    done();
  }

  async copyMessage({ text }: AddonMessagesShownMessage): Promise<void> {
    try {
      await this.clipboard.copy(this.filters.plain(text, false));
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
        this.reader.deleted.add(id);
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

  async deleteConversation(): Promise<void> {
    const isDeleted = await this.actions.act(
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
      this.unreadMessageFrom ||= this.isMissing ? 0 : -1;
      void this.content.reload(true);
    }
  };

  private show(answer: AddonMessagesNewest): void {
    const { newestId } = this.list;
    const other = this.otherMember && this.members[this.otherMember.id];
    const isFirst = !this.place;
    const wasMissing = this.wasMissing;
    this.wasMissing = !!answer.isMissing;
    this.reader.place = answer.place;
    if ('userid' in answer.place) {
      this.reader.userId = answer.place.userid;
    }
    this.takeMembers(answer);
    this.list.update(answer, answer.own);

    if (!this.unreadMessageFrom && answer.unreadfrom) {
      this.unreadMessageFrom = answer.unreadfrom;
      this.scrollTo(this.unreadMessageFrom);
    }
    // What is stored may be older than the message.
    if (!this.reader.hasShownFound && this.list.newestId >= this.reader.foundId) {
      this.reader.hasShownFound = true;
      this.scrollTo(this.reader.foundId);
    }
    if (isFirst) {
      void this.beginText(answer.place);
    } else if (!wasMissing) {
      this.announce(answer.messages.filter(({ id }) => id > newestId));
    }
    // The other one may have blocked the user, or answered a request.
    const isUnsure = !!this.info.error || !!this.info.value?.isUnsure;
    if (
      (isUnsure && !answer.isMissing) ||
      (other && JSON.stringify(other) !== JSON.stringify(this.members[other.id]))
    ) {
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
    if (this.form.isOpen) {
      this.typed([this.text, this.earlyText].filter(Boolean).join('\n'));
      this.earlyText = '';
    }
  }

  private takeMembers({ members }: AddonMessagesMessagesRecord): void {
    members.forEach((member) => (this.members[member.id] = member));
  }

  private announce(messages: AddonMessagesMessageRecord[]): void {
    messages
      .filter(({ useridfrom }) => useridfrom !== this.currentUserId)
      .forEach(({ useridfrom, text }) =>
        this.announcer.say(`${this.members[useridfrom]?.fullname ?? ''}: ${this.filters.plain(text)}`),
      );
  }

  private async markRead({ messages, unreadfrom, place }: AddonMessagesNewest): Promise<void> {
    const last = messages.at(-1)?.id ?? 0;
    if (unreadfrom && last > this.lastRead && !document.hidden) {
      const before = this.lastRead;
      this.lastRead = last;
      // The next poll tries again.
      await this.messagesProvider.markRead(place, last, this.siteId).catch(() => (this.lastRead = before));
    }
  }

  private scrollTo(messageId: number): void {
    this.wanted = this.list.messages.find(({ id }) => id === messageId) ?? this.wanted;
  }
}
