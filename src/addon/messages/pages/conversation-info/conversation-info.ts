import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreListLoader, type CoreListPart } from '@providers/loader/list-loader';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonMessagesGroupPictureComponent } from '../../components/group-picture/group-picture';
import { AddonMessagesProvider } from '../../providers/messages';
import type { AddonMessagesConversationMemberRecord, AddonMessagesConversationRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonMessagesConversationInfoPage: { conversationId: number };
  }
}

interface Members extends CoreListPart<AddonMessagesConversationMemberRecord> {
  conversation?: AddonMessagesConversationRecord;
}

/** Who takes part in a conversation. Closes with the id of the member whom the user chooses. */
@Component({
  selector: 'page-addon-messages-conversation-info',
  imports: [
    AddonMessagesGroupPictureComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'conversation-info.html',
  styles: `
    .core-welcome {
      --core-avatar-size: 72px;
    }
  `,
})
export class AddonMessagesConversationInfoPage implements OnInit {
  readonly conversationId = inject(CoreNavParams<'AddonMessagesConversationInfoPage'>).data.conversationId;

  private readonly messages = inject(AddonMessagesProvider);
  private readonly modal = inject(CoreModalRef);

  readonly members = new CoreListLoader<AddonMessagesConversationMemberRecord, Members>({
    fetch: async ({ siteId, preSets, from, count }) => {
      const [conversation, { members, canloadmore }] = await Promise.all([
        this.messages.getConversation({ conversationid: this.conversationId }, siteId, preSets),
        this.messages.getMembers(this.conversationId, from, count, siteId, preSets),
      ]);

      return { conversation, items: members, canLoadMore: canloadmore };
    },
    invalidate: (siteId) => this.messages.invalidateMembers(this.conversationId, siteId),
    id: ({ id }) => id,
    pageSize: 50,
    errorMessage: 'addon.messages.errorwhileretrievingmembers',
  });

  ngOnInit(): void {
    void this.members.load();
  }

  closeModal(userId?: number): void {
    void this.modal.dismiss(userId);
  }
}
