import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';

import { AddonMessagesProvider } from '../../providers/messages';
import type { AddonMessagesConversationMemberRecord } from '../../server';

/** The kinds of contacts, in their order. The last one holds what a search has found. */
const TYPES = {
  online: 'addon.messages.type_online',
  offline: 'addon.messages.type_offline',
  search: 'addon.messages.type_search',
};

/** The user's contacts on a site without conversations, and a search for anybody else. */
@Component({
  selector: 'addon-messages-contacts',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonContent,
    IonItem,
    IonLabel,
    IonList,
  ],
  templateUrl: 'contacts.html',
})
export class AddonMessagesContactsComponent implements OnDestroy, OnInit {
  private readonly events = inject(CoreEventsProvider);
  private readonly messages = inject(AddonMessagesProvider);

  readonly contactTypes = Object.entries(TYPES).map(([type, title]) => ({ type, title }));
  readonly searchType = 'search';
  searchString = '';
  discussionUserId?: number;

  readonly contacts = new CoreLoader<Record<string, AddonMessagesConversationMemberRecord[]>>({
    fetch: async ({ siteId, preSets }) =>
      this.searchString
        ? { [this.searchType]: await this.messages.searchAllUsers(this.searchString, siteId, preSets) }
        : this.messages.getContactsByType(siteId, preSets),
    invalidate: (siteId) => this.messages.invalidateContacts(siteId),
    reloadOn: [AddonMessagesProvider.MEMBER_INFO_CHANGED_EVENT],
    errorMessage: 'addon.messages.errorloadusers',
  });

  private readonly observer = this.events.on(
    AddonMessagesProvider.SPLIT_VIEW_LOAD_EVENT,
    ({ discussion }) => (this.discussionUserId = discussion),
    this.contacts.siteId,
  );

  get hasContacts(): boolean {
    return Object.values(this.contacts.value ?? {}).some(({ length }) => length);
  }

  ngOnInit(): void {
    void this.contacts.load();
  }

  ngOnDestroy(): void {
    this.observer.off();
  }

  search(query: string): void {
    this.searchString = query;
    void this.contacts.restart();
  }

  clearSearch(): void {
    if (this.searchString) {
      this.search('');
    }
  }

  gotoDiscussion(discussion: number): void {
    this.events.trigger(AddonMessagesProvider.SPLIT_VIEW_LOAD_EVENT, { discussion }, this.contacts.siteId);
  }
}
