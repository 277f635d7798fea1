import { Component, type DoCheck, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { AddonModChatProvider } from '../../providers/chat';
import type { AddonModChatRecord } from '../../server';

/** When people meet in a chat, and the ways to them and to what was said before. */
@Component({
  selector: 'addon-mod-chat-index',
  imports: [CoreComponentsModule, CoreCourseComponentsModule, CorePipesModule],
  template: `<core-course-index [index]="this">
    @if (chatInfo) {
      <div class="core-readable core-padding">
        <p class="core-info-card">
          <core-icon name="time" />{{ 'addon.mod_chat.sessionstart' | translate: { $a: chatInfo } }}
        </p>
      </div>
    }
    @if (chat) {
      <div class="core-action">
        <button type="button" class="core-button" (click)="enterChat()">
          {{ 'addon.mod_chat.enterchat' | translate }}
        </button>
        @if (sessionsAvailable) {
          <button type="button" class="core-text-button" (click)="viewSessions()">
            {{ 'addon.mod_chat.viewreport' | translate }}
          </button>
        }
      </div>
    }
  </core-course-index>`,
})
export class AddonModChatIndexComponent
  extends CoreCourseActivityIndexBaseComponent<AddonModChatRecord>
  implements DoCheck
{
  readonly component = AddonModChatProvider.COMPONENT;
  chat?: AddonModChatRecord;
  /** When the next session begins. */
  chatInfo = '';
  sessionsAvailable = false;

  private readonly chats = inject(AddonModChatProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  readonly content = new CoreLoader<AddonModChatRecord>({
    fetch: ({ siteId, preSets }) => this.chats.getChat(this.module.id, siteId, preSets),
    invalidate: (siteId) => this.chats.invalidateChat(this.module.id, siteId),
    onShown: (chat) => {
      this.chat = chat;
      this.sessionsAvailable = chat.canviewsessions;
      this.dataRetrieved.emit(chat);
    },
    changesAt: ({ nextsession }) => [nextsession],
    errorMessage: 'addon.mod_chat.errorwhileconnecting',
  });

  /** Less time is left each time. */
  ngDoCheck(): void {
    const { nextsession = 0 } = this.chat ?? {};
    const left = nextsession - this.timeUtils.timestamp();
    this.chatInfo =
      left > 0
        ? this.translate.instant('addon.mod_chat.datein', {
            date: this.timeUtils.formatDate(nextsession * 1000),
            left: this.timeUtils.formatTime(left),
          })
        : '';
  }

  /** Nothing is stored that one would have to delete. */
  override get showsRemoveFiles(): boolean {
    return false;
  }

  enterChat(): void {
    const { id: chatId, name: title } = this.chat!;
    void this.navCtrl?.push('AddonModChatChatPage', { chatId, title, courseId: this.courseId, cmId: this.module.id });
  }

  viewSessions(): void {
    const { id: chatId } = this.chat!;
    void this.navCtrl?.push('AddonModChatSessionsPage', { chatId, courseId: this.courseId, cmId: this.module.id });
  }
}
