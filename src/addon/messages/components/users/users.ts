import { Directive, EventEmitter, type OnInit, Output, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import type { CoreListLoader } from '@providers/loader/list-loader';

import { AddonMessagesProvider } from '../../providers/messages';
import type { AddonMessagesConversationMemberRecord } from '../../server';

export interface AddonMessagesUserSelected {
  userId: number;
  /** The list has chosen its first entry by itself. */
  onInit: boolean;
}

export interface AddonMessagesListedUser extends AddonMessagesConversationMemberRecord {
  /** The user has answered their request since the list was loaded. */
  confirmedOrDeclined?: boolean;
}

/** What the template of both lists uses. */
export const USER_LIST_PARTS = [
  CoreComponentsModule,
  CoreDirectivesModule,
  CorePipesModule,
  CoreUserComponentsModule,
  IonContent,
  IonItem,
  IonLabel,
  IonList,
] as const;

/** A list of people, of whom one can be chosen to talk to. */
@Directive()
export abstract class AddonMessagesUserListComponent implements OnInit {
  @Output() readonly onUserSelected = new EventEmitter<AddonMessagesUserSelected>();

  abstract readonly users: CoreListLoader<AddonMessagesListedUser>;
  /** Translation key. */
  abstract readonly emptyMessage: string;
  /** They wait for an answer. */
  readonly areRequests: boolean = false;
  selectedUserId?: number;

  protected readonly messages = inject(AddonMessagesProvider);

  async ngOnInit(): Promise<void> {
    await this.users.load();
    const [first] = this.users.items;
    if (first && !this.selectedUserId) {
      this.selectUser(first.id, true);
    }
  }

  selectUser(userId: number, onInit = false): void {
    this.selectedUserId = userId;
    this.onUserSelected.emit({ userId, onInit });
  }
}
