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
import { CoreSitesProvider } from '@providers/sites';

import { AddonMessagesProvider } from '../../providers/messages';
import type { AddonMessagesDiscussionRecord, AddonMessagesMessageSearchResultRecord } from '../../server';

/** With whom the user has talked, on a site without conversations. */
@Component({
  selector: 'addon-messages-discussions',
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
  templateUrl: 'discussions.html',
  styleUrl: '../../rows.scss',
})
export class AddonMessagesDiscussionsComponent implements OnDestroy, OnInit {
  private readonly events = inject(CoreEventsProvider);
  private readonly messages = inject(AddonMessagesProvider);

  readonly canSearch = !!inject(CoreSitesProvider).getCurrentSite()?.wsAvailable('core_message_search_messages');
  /** Empty while the list shows the discussions. */
  query = '';
  /** Whose discussion is open. */
  discussionUserId?: number;

  readonly discussions = new CoreLoader<AddonMessagesDiscussionRecord[]>({
    fetch: ({ siteId, preSets }) => this.messages.getDiscussions(siteId, preSets),
    invalidate: (siteId) => this.messages.invalidateConversations(siteId),
    isEmpty: (discussions) => !discussions.length,
    reloadOn: [AddonMessagesProvider.CONVERSATION_CHANGED_EVENT, AddonMessagesProvider.MEMBER_INFO_CHANGED_EVENT],
    errorMessage: 'addon.messages.errorwhileretrievingdiscussions',
  });
  readonly results = new CoreLoader<AddonMessagesMessageSearchResultRecord[]>({
    fetch: ({ siteId, preSets }) => this.messages.searchAllMessages(this.query, siteId, preSets),
    isEmpty: (results) => !results.length,
    errorMessage: 'addon.messages.errorsearch',
  });

  private readonly observer = this.events.on(
    AddonMessagesProvider.SPLIT_VIEW_LOAD_EVENT,
    ({ discussion }) => (this.discussionUserId = discussion),
    this.discussions.siteId,
  );

  async ngOnInit(): Promise<void> {
    await this.discussions.load();
    const [first] = this.discussions.value ?? [];
    if (first && !this.discussionUserId) {
      this.gotoDiscussion(first.message.user, undefined, true);
    }
  }

  ngOnDestroy(): void {
    this.observer.off();
  }

  searchMessage(query: string): void {
    this.query = query;
    void this.results.restart();
  }

  clearSearch(): void {
    this.query = '';
  }

  gotoDiscussion(discussion: number, message?: number, onlyWithSplitView = false): void {
    this.events.trigger(
      AddonMessagesProvider.SPLIT_VIEW_LOAD_EVENT,
      { discussion, message, onlyWithSplitView },
      this.discussions.siteId,
    );
  }
}
