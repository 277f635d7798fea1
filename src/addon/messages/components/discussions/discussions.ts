/*
 * Keeps the discussions and the results of a message search in two loaders, and search.showResults
 * tells which of them is in use. A search stores its query first and then restarts the results,
 * since their fetch reads the query from search. Once the discussions are loaded, the first one is
 * opened for the split view unless another is marked already.
 */
import { Component, type OnInit, inject } from '@angular/core';

import { CoreLoader } from '@providers/loader/loader';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonMessagesOlderList } from '../../classes/older-list';
import { AddonMessagesProvider } from '../../providers/messages';
import type { AddonMessagesDiscussionRecord, AddonMessagesMessageSearchResultRecord } from '../../server';
import { USER_LIST_PARTS } from '../users/users';

/** So many messages are found at once; whoever looks for another one says more of it. */
const MOST_RESULTS = 100;

/** What the user and others have written to each other, each with one entry. */
@Component({
  selector: 'addon-messages-discussions',
  imports: [USER_LIST_PARTS],
  templateUrl: 'discussions.html',
  styleUrl: '../../rows.scss',
})
export class AddonMessagesDiscussionsComponent extends AddonMessagesOlderList implements OnInit {
  private readonly domUtils = inject(CoreDomUtilsProvider);

  readonly list = new CoreLoader<AddonMessagesDiscussionRecord[]>({
    fetch: ({ siteId, preSets }) => this.messages.getDiscussions(siteId, preSets),
    invalidate: (siteId) => this.messages.invalidateConversations(siteId),
    isEmpty: (discussions) => !discussions.length,
    reloadOn: [AddonMessagesProvider.CONVERSATION_CHANGED_EVENT, AddonMessagesProvider.MEMBER_INFO_CHANGED_EVENT],
    errorMessage: 'addon.messages.errorwhileretrievingdiscussions',
  });
  readonly results = new CoreLoader<AddonMessagesMessageSearchResultRecord[]>({
    // Reads the query when it runs and not when the loader is made, which is why search may be
    // declared further down. A refresh therefore repeats the latest query.
    fetch: async ({ siteId, preSets }) =>
      (await this.messages.searchMessages(this.search.query, 0, MOST_RESULTS, siteId, preSets)).items,
    isEmpty: (results) => !results.length,
    errorMessage: 'addon.messages.errorsearch',
  });
  readonly search = {
    enabled: !!inject(CoreSitesProvider).getCurrentSite()?.wsAvailable('core_message_search_messages'),
    showResults: false,
    query: '',
  };

  async ngOnInit(): Promise<void> {
    await this.list.load();
    const [first] = this.list.value ?? [];
    // Looked at only after loading, because an event may have marked a discussion in the meantime,
    // and that one stays open. An empty or failed list has no first entry and opens nothing.
    if (first && !this.discussionUserId) {
      this.gotoDiscussion(first.message.user, undefined, true);
    }
  }

  async refreshData(refresher?: { complete(): unknown } | null): Promise<void> {
    // Refreshes only what is shown: while results are open, the discussions behind them are left
    // as they are.
    await (this.search.showResults ? this.results : this.list).refresh(refresher);
  }

  async searchMessage(query: string): Promise<void> {
    this.search.query = query;
    // Set before the request, so that the results are what is shown while they load.
    this.search.showResults = true;
    await this.results.restart();
    if (this.results.error) {
      // The discussions can still be read.
      this.domUtils.showErrorModalDefault(this.results.error, this.results.errorMessage, true);
      // Leads back to the discussions. The query keeps its text until the next search.
      this.search.showResults = false;
    }
  }

  clearSearch(): void {
    // Only hides the results. The loader keeps them until the next search restarts it.
    this.search.showResults = false;
  }
}
