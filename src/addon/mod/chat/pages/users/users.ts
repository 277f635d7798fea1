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
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonModChatProvider } from '../../providers/chat';
import type { AddonModChatUserRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModChatUsersPage: { sessionId: string };
  }
}

export interface AddonModChatUsersResult {
  users: AddonModChatUserRecord[];
  /** Name of whoever is spoken to. */
  talkTo?: string;
  /** Id of whoever is called. */
  beepTo?: number;
}

/** Who is in the chat now, to be spoken to or called. */
@Component({
  selector: 'page-addon-mod-chat-users',
  imports: [
    CoreComponentsModule,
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
  templateUrl: 'users.html',
  styles: `
    .core-text-button {
      margin-inline: calc(-1 * var(--space-2)) var(--space-3);
      padding-inline: var(--space-2);
    }
  `,
})
export class AddonModChatUsersPage implements OnInit {
  readonly sessionId = inject(CoreNavParams<'AddonModChatUsersPage'>).data.sessionId;
  readonly currentUserId = inject(CoreSitesProvider).getCurrentSiteUserId();
  users: AddonModChatUserRecord[] = [];
  usersLoaded = false;

  private readonly app = inject(CoreAppProvider);
  private readonly chats = inject(AddonModChatProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly modal = inject(CoreModalRef);

  async ngOnInit(): Promise<void> {
    try {
      this.users = (await this.chats.getChatUsers(this.sessionId)).users;
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.mod_chat.errorwhilegettingchatusers', true);
    } finally {
      this.usersLoaded = true;
    }
  }

  closeModal(): void {
    this.close();
  }

  talkTo({ fullname }: AddonModChatUserRecord): void {
    this.close({ talkTo: fullname });
  }

  beepTo({ id }: AddonModChatUserRecord): void {
    this.close({ beepTo: id });
  }

  protected canBeAddressed({ id }: AddonModChatUserRecord): boolean {
    return this.app.isOnline() && Number(id) !== this.currentUserId;
  }

  private close(result: Partial<AddonModChatUsersResult> = {}): void {
    void this.modal.dismiss({ ...result, users: this.users });
  }
}
