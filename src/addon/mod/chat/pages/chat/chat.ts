import { Component, ElementRef, NgZone, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreNetworkError, type CoreWSError } from '@classes/errors';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CoreFormDraft } from '@directives/form-draft';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavigatorProvider, SIDE_MODAL } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreOfflineEvents } from '@providers/offline/events';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { AddonModChatTalkComponent } from '../../components/talk/talk';
import { type AddonModChatMessageRecord, AddonModChatProvider } from '../../providers/chat';
import { AddonModChatHelperProvider } from '../../providers/helper';
import type { AddonModChatUsersResult } from '../users/users';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModChatChatPage: { chatId: number; courseId: number; cmId: number; title: string };
  }
}

/** Stands for the id that the site gives. */
const PENDING = -1;
/** After so many polls without an answer the chat says that it has lost the site. */
const PATIENCE = 2;

/** A chat that goes on now. */
@Component({
  selector: 'page-addon-mod-chat-chat',
  imports: [
    AddonModChatTalkComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonFooter,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'chat.html',
  styleUrl: 'chat.scss',
})
export class AddonModChatChatPage implements OnDestroy, OnInit {
  @ViewChild(AddonModChatTalkComponent) private talk?: AddonModChatTalkComponent;

  private readonly filters = inject(CoreFilterProvider);
  private readonly params = inject(CoreNavParams<'AddonModChatChatPage'>).data;
  readonly chatId = this.params.chatId;
  readonly courseId = this.params.courseId;
  readonly cmId = this.params.cmId;
  readonly title = this.params.title;

  messages: AddonModChatMessageRecord[] = [];
  /** The messages, and behind them what the site doesn't have yet. */
  shown: AddonModChatMessageRecord[] = [];
  sending = false;
  /** The first answer has come, or none will. */
  loaded = false;
  /** The site answers, and knows that the user is here. */
  isConnected = false;
  isReconnecting = false;
  /** Why the site doesn't let the user in. */
  problem = '';

  private readonly announcer = inject(CoreAnnouncer);
  private readonly app = inject(CoreAppProvider);
  private readonly chats = inject(AddonModChatProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly helper = inject(AddonModChatHelperProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('AddonModChatChatPage');
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly zone = inject(NgZone);
  private readonly siteId = this.sites.getCurrentSiteId();
  private readonly currentUserId = this.sites.getCurrentSiteUserId();
  private readonly onlineObserver = this.app.onlineChanges.subscribe((isOnline) => {
    if (isOnline && this.polling) {
      void this.reconnect();
    }
  });

  private readonly returnObserver = inject(CoreEventsProvider).on(
    CoreOfflineEvents.CHANGED,
    ({ component, readings }) => component || readings?.push(this.readDraftAgain()),
    this.siteId,
  );

  private readonly draft = new CoreFormDraft<string>(['title'], true);
  private text = '';
  private sessionId = '';
  private lastTime = 0;
  private polling?: ReturnType<typeof setInterval>;
  private fetching?: Promise<void>;
  private silentPolls = 0;
  /** A message that perhaps has arrived. Sent again as it was, it is still the same one. */
  private unsent?: { key: string; callid: string };
  /** What the user has sent, as it stands in the chat until the next answer to a poll brings it. */
  private pending: AddonModChatMessageRecord[] = [];
  /** Resolves when the site has answered the last message, or won't. */
  private answered = Promise.resolve();

  get isOnline(): boolean {
    return this.app.isOnline();
  }

  get newMessage(): string {
    return this.text;
  }

  set newMessage(text: string) {
    this.text = text;
    this.draft.set(text || undefined);
  }

  ngOnInit(): void {
    void this.draft.read().then((text) => {
      this.newMessage = [text, this.newMessage].filter(Boolean).join('\n');
    });
    void this.reconnect().finally(() => (this.loaded = true));
  }

  ngOnDestroy(): void {
    this.onlineObserver.unsubscribe();
    this.returnObserver.off();
    this.stopPolling();
    if (this.sending) {
      // What is on its way would stand in the field again, and could be sent twice.
      this.draft.set(this.newMessage || undefined);
    }
  }

  ionViewDidEnter(): void {
    this.startPolling();
    void this.readDraftAgain();
  }

  ionViewWillLeave(): void {
    this.stopPolling();
  }

  async loginUser(): Promise<void> {
    this.sessionId = await this.chats.loginUser(this.chatId, this.siteId);
  }

  /** Brings what was written since the last time. Only one such request is on its way. */
  async fetchMessages(): Promise<void> {
    while (this.fetching) {
      await this.fetching.catch(() => undefined);
    }
    this.fetching = this.fetchNow().finally(() => (this.fetching = undefined));

    return this.fetching;
  }

  async reconnect(): Promise<void> {
    this.isReconnecting = true;
    this.problem = '';
    try {
      if (!this.sessionId) {
        await this.loginUser();
      }
      await this.fetchMessages();
    } catch (error) {
      this.lose(error);
    } finally {
      this.isReconnecting = false;
    }
  }

  /** Sends one message after the other: the site gives them their order. */
  sendMessage(text: string, beep?: number | string): Promise<void> {
    return (this.answered = this.answered.then(() => this.sendNow(text, beep)));
  }

  async showChatUsers(): Promise<void> {
    const { data } = await this.navigator.openModal('AddonModChatUsersPage', { sessionId: this.sessionId }, SIDE_MODAL);
    const { talkTo, beepTo } = (data ?? {}) as Partial<AddonModChatUsersResult>;
    if (talkTo) {
      this.newMessage = `${talkTo}: ${this.newMessage}`;
      void this.announcer.moveFocusTo(() => this.element.querySelector('textarea'));
    } else if (beepTo) {
      await this.sendMessage('', beepTo);
    }
  }

  private async sendNow(text: string, beep?: number | string): Promise<void> {
    const key = JSON.stringify([text, beep]);
    const { callid } = (this.unsent = this.unsent?.key === key ? this.unsent : { key, callid: crypto.randomUUID() });
    const send = (): Promise<number> =>
      this.inSession(() => this.chats.sendMessage(this.sessionId, text, beep, callid, this.siteId));
    const message: AddonModChatMessageRecord = {
      id: PENDING,
      userid: this.currentUserId,
      message: this.textUtils.typedToHtml(text),
      beep: beep === undefined ? '' : String(beep),
      timestamp: this.timeUtils.timestamp(),
    };
    this.sending = true;
    this.draft.set(text || undefined);
    this.pending.push(message);
    this.show();
    this.talk?.scrollToEnd();
    try {
      // Perhaps only the answer got lost.
      message.id = await send().catch((error) => (error instanceof CoreNetworkError ? send() : Promise.reject(error)));
      this.unsent = undefined;
      this.draft.set(this.newMessage || undefined);
    } catch (error) {
      this.pending.pop();
      this.newMessage = [text, this.newMessage].filter(Boolean).join('\n');
      this.domUtils.showErrorModal(error);
    } finally {
      this.sending = false;
      this.show();
    }
  }

  /** The same text may have been finished and sent in another tab. */
  private async readDraftAgain(): Promise<void> {
    if (this.loaded) {
      const text = await this.draft.readAgain();
      if (!this.sending) {
        this.newMessage = text ?? '';
      }
    }
  }

  private startPolling(): void {
    // Most answers are empty and change nothing on the screen.
    this.polling ??= this.zone.runOutsideAngular(() =>
      setInterval(() => void this.fetchMessagesInterval().catch(() => undefined), AddonModChatProvider.POLL_INTERVAL),
    );
  }

  private stopPolling(): void {
    if (this.polling) {
      this.logger.debug('Cancelling polling for messages');
      clearInterval(this.polling);
      this.polling = undefined;
    }
  }

  private async fetchMessagesInterval(): Promise<void> {
    if (this.fetching || this.isReconnecting || this.problem || !this.isOnline || document.hidden) {
      return;
    }
    try {
      await this.fetchMessages();
    } catch (error) {
      if (!(error instanceof CoreNetworkError) || ++this.silentPolls >= PATIENCE) {
        this.zone.run(() => this.lose(error));
      }
    }
  }

  /** The site ends a session that it hasn't heard of for a while, such as when the device has slept. */
  private async inSession<T>(call: () => Promise<T>): Promise<T> {
    try {
      return await call();
    } catch (error) {
      if ((error as CoreWSError | undefined)?.errorcode !== 'invalidsession') {
        throw error;
      }
      await this.loginUser();

      return call();
    }
  }

  private show(): void {
    const last = this.messages.at(-1);
    this.pending = this.pending.filter(({ id }) => id === PENDING || !last || id > last.id);
    // What the user has sent may take the tail of the last one, and give it back.
    const before = last && { ...last };
    const pending = this.helper.prepareMessages(
      this.pending,
      before,
      this.currentUserId,
      this.courseId,
      this.siteId,
      () => this.zone.run(() => undefined),
    );
    this.shown = before ? [...this.messages.slice(0, -1), before, ...pending] : pending;
  }

  private async fetchNow(): Promise<void> {
    // Times are whole seconds: something may have been written in the last one after the site had answered.
    const { messages, chatnewlasttime } = await this.inSession(() =>
      this.chats.getLatestMessages(this.sessionId, Math.max(0, this.lastTime - 1), this.siteId),
    );
    const lastId = this.messages.at(-1)?.id ?? 0;
    const isShown = (id: number): boolean => id <= lastId || this.pending.some((message) => message.id === id);
    if (messages.some(({ id, userid }) => userid === this.currentUserId && !isShown(id))) {
      // Only the answer to its sending tells that it stands there already.
      await this.answered;
    }
    const news = await this.chats.getMessagesUserData(
      messages.filter(({ id }) => id > lastId),
      this.courseId,
      this.siteId,
    );
    this.lastTime = chatnewlasttime || this.lastTime;
    this.silentPolls = 0;
    if (news.length || !this.isConnected) {
      this.zone.run(() => this.take(news));
    }
  }

  private take(news: AddonModChatMessageRecord[]): void {
    const isFirst = !this.messages.length;
    const added = this.helper.prepareMessages(
      news,
      this.messages.at(-1),
      this.currentUserId,
      this.courseId,
      this.siteId,
      () => this.zone.run(() => undefined),
    );
    this.isConnected = true;
    this.messages.push(...added);
    this.show();
    if (!isFirst) {
      added
        .filter(({ userid }) => userid !== this.currentUserId)
        .forEach(({ notice, userfullname, message }) =>
          this.announcer.say(notice?.text ?? `${userfullname}: ${this.filters.plain(message)}`),
        );
    }
  }

  private lose(error: unknown): void {
    this.isConnected = false;
    if (!(error instanceof CoreNetworkError)) {
      this.problem = this.domUtils.getErrorMessage(error) ?? '';
    }
  }
}
