import { Component, Input, ViewChild, inject } from '@angular/core';

import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreTalkComponent } from '@core/user/components/talk/talk';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonModChatMessageRecord } from '../../providers/chat';
import { AddonModChatHelperProvider } from '../../providers/helper';

/** What was said in a chat, in one that is open and in a past one. */
@Component({
  selector: 'addon-mod-chat-talk',
  imports: [CoreDirectivesModule, CorePipesModule, CoreUserComponentsModule],
  template: `<core-talk [label]="'addon.mod_chat.messages' | translate">
    <core-talk-message
      *coreVirtualFor="let message of messages; fromEnd: fromEnd; by: idOf"
      contextLevel="module"
      [contextInstanceId]="cmId"
      [courseId]="courseId"
      [time]="message.timestamp * 1000"
      [text]="textOf(message)"
      [user]="message"
      [name]="message.userfullname"
      [notice]="message.notice?.text"
      [noticeIcon]="message.notice?.icon ?? ''"
      [isForUser]="message.notice?.isForUser"
      [showDate]="message.showDate"
      [showUserData]="message.showUserData"
      [showTail]="message.showTail"
      [isMine]="message.userid === currentUserId"
      [isSending]="message.id < 0"
    />
  </core-talk>`,
})
export class AddonModChatTalkComponent {
  @Input({ required: true }) messages!: AddonModChatMessageRecord[];
  @Input({ required: true }) cmId!: number;
  @Input({ required: true }) courseId!: number;
  /** A past session is read from its beginning. */
  @Input() fromEnd = true;

  @ViewChild(CoreTalkComponent) private talk?: CoreTalkComponent<AddonModChatMessageRecord>;

  protected readonly currentUserId = inject(CoreSitesProvider).getCurrentSiteUserId();
  private readonly helper = inject(AddonModChatHelperProvider);
  protected readonly idOf = ({ id }: AddonModChatMessageRecord): number => id;

  /** To what the user has just written. */
  scrollToEnd(): void {
    this.talk?.scrollToEnd();
  }

  /** A quiet line has no text of its own, but for what somebody does. */
  protected textOf(message: AddonModChatMessageRecord): string | undefined {
    const { special, system, issystem, beep } = message;

    return special && (system || issystem || beep) ? undefined : this.helper.getText(message);
  }
}
