import { ChangeDetectorRef, Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';

import { AddonModChatTalkComponent } from '../../components/talk/talk';
import { type AddonModChatMessageRecord, AddonModChatProvider } from '../../providers/chat';
import { AddonModChatHelperProvider } from '../../providers/helper';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModChatSessionMessagesPage: {
      courseId: number;
      chatId: number;
      groupId: number;
      sessionStart: number;
      sessionEnd: number;
      cmId: number;
    };
  }
}

/** What was said in a past session of a chat. */
@Component({
  selector: 'page-addon-mod-chat-session-messages',
  imports: [
    AddonModChatTalkComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>{{ 'addon.mod_chat.messages' | translate }}</ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <core-refresher [enabled]="messages.loaded" (refresh)="messages.refresh($event)" />
      <core-loaded [by]="messages">
        <addon-mod-chat-talk
          [messages]="messages.value ?? []"
          [fromEnd]="false"
          [cmId]="params.cmId"
          [courseId]="params.courseId"
        />
      </core-loaded>
    </ion-content>`,
})
export class AddonModChatSessionMessagesPage implements OnInit {
  readonly params = inject(CoreNavParams<'AddonModChatSessionMessagesPage'>).data;
  private readonly changes = inject(ChangeDetectorRef);
  private readonly chats = inject(AddonModChatProvider);
  private readonly currentUserId = inject(CoreSitesProvider).getCurrentSiteUserId();
  private readonly helper = inject(AddonModChatHelperProvider);

  readonly messages = new CoreLoader<AddonModChatMessageRecord[]>({
    fetch: async ({ siteId, preSets }) => {
      const { chatId, courseId, groupId, sessionStart, sessionEnd } = this.params;
      const messages = await this.chats.getMessagesUserData(
        await this.chats.getSessionMessages(chatId, sessionStart, sessionEnd, groupId, siteId, preSets),
        courseId,
        siteId,
      );

      return this.helper.prepareMessages(messages, undefined, this.currentUserId, courseId, siteId, () =>
        this.changes.markForCheck(),
      );
    },
    invalidate: (siteId) =>
      this.chats.invalidateSessionMessages(this.params.chatId, this.params.sessionStart, this.params.groupId, siteId),
    errorMessage: 'addon.mod_chat.errorwhilegettingmessages',
  });

  ngOnInit(): void {
    void this.messages.load();
  }
}
