import { Component, type OnInit, ViewChild, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToggle } from '@ionic/angular/ion-toggle';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreGroupInfoRecord, CoreGroupsProvider } from '@providers/groups';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonModChatProvider, type AddonModChatSessionRecord } from '../../providers/chat';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModChatSessionsPage: { chatId: number; courseId: number; cmId: number };
  }
}

interface Choice {
  /** Nothing until the groups are known. */
  groupId?: number;
  showAll: boolean;
}

interface Sessions {
  groupInfo: CoreGroupInfoRecord;
  groupId: number;
  sessions: AddonModChatSessionRecord[];
}

/** The past sessions of a chat, each with who took part, and what was said beside them. */
@Component({
  selector: 'page-addon-mod-chat-sessions',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    FormsModule,
    IonContent,
    IonHeader,
    IonItem,
    IonList,
    IonTitle,
    IonToggle,
    IonToolbar,
  ],
  templateUrl: 'sessions.html',
  styleUrl: 'sessions.scss',
})
export class AddonModChatSessionsPage implements OnInit {
  @ViewChild(CoreSplitViewComponent) private splitviewCtrl!: CoreSplitViewComponent;

  private readonly params = inject(CoreNavParams<'AddonModChatSessionsPage'>).data;
  readonly courseId = this.params.courseId;
  readonly chatId = this.params.chatId;
  readonly cmId = this.params.cmId;
  /** Stays while another group is read. */
  groupInfo?: CoreGroupInfoRecord;
  selectedSessionStart?: number;
  selectedSessionGroupId?: number;

  private readonly chats = inject(AddonModChatProvider);
  private readonly groups = inject(CoreGroupsProvider);

  readonly list = new CoreLoader<Sessions, Choice>({
    choices: { showAll: false },
    fetch: async ({ siteId, preSets, unchosen, choices }) => {
      const groupInfo = await this.groups.getActivityGroupInfo(this.cmId, siteId, unchosen);
      const groupId = choices.groupId ?? groupInfo.groups[0]?.id ?? 0;

      return {
        groupInfo,
        groupId,
        sessions: await this.chats.getSessions(this.chatId, groupId, choices.showAll, siteId, preSets),
      };
    },
    onShown: ({ groupInfo }) => (this.groupInfo = groupInfo),
    invalidate: (siteId) => this.chats.invalidateSessions(this.chatId, siteId),
    errorMessage: 'addon.mod_chat.errorwhileretrievingsessions',
  });

  get groupId(): number {
    return this.list.choices.groupId ?? this.list.value?.groupId ?? 0;
  }

  ngOnInit(): void {
    void this.list.load();
  }

  async openSession({ sessionstart, sessionend }: AddonModChatSessionRecord): Promise<void> {
    const { courseId, chatId, cmId, groupId } = this;
    const isOpen = await this.splitviewCtrl.push('AddonModChatSessionMessagesPage', {
      courseId,
      chatId,
      groupId,
      sessionStart: sessionstart,
      sessionEnd: sessionend,
      cmId,
    });
    if (isOpen) {
      this.selectedSessionStart = sessionstart;
      this.selectedSessionGroupId = groupId;
    }
  }

  showMoreUsers(session: AddonModChatSessionRecord, event: Event): void {
    session.sessionusers = session.allsessionusers;
    event.stopPropagation();
  }

  protected isSelected({ sessionstart }: AddonModChatSessionRecord): boolean {
    return sessionstart === this.selectedSessionStart && this.groupId === this.selectedSessionGroupId;
  }

  protected readonly idOf = ({ sessionstart }: AddonModChatSessionRecord): number => sessionstart;
}
