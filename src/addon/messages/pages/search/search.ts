import { Component, type OnDestroy, ViewChild, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreListLoader, type CoreListLoaderOptions, type CoreListPart } from '@providers/loader/list-loader';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { AddonMessagesProvider } from '../../providers/messages';
import type { AddonMessagesFoundUserRecord, AddonMessagesMessageSearchResultRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonMessagesSearchPage: {};
  }
}

/** A user, or a message with whoever it shows in `userid`. */
type Result = Pick<AddonMessagesFoundUserRecord, 'id' | 'fullname' | 'isblocked'> &
  Partial<AddonMessagesFoundUserRecord & AddonMessagesMessageSearchResultRecord>;

interface Search {
  query: string;
}

interface Section {
  type: 'contacts' | 'noncontacts' | 'messages';
  titleString: string;
  list: CoreListLoader<Result, CoreListPart<Result>, Search>;
  loadingMore: boolean;
}

/** Finds people by their names, and messages by what is in them. */
@Component({
  selector: 'page-addon-messages-search',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonButton,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonSpinner,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'search.html',
  styleUrl: '../../rows.scss',
})
export class AddonMessagesSearchPage implements OnDestroy {
  @ViewChild(CoreSplitViewComponent) private splitView!: CoreSplitViewComponent;

  private readonly provider = inject(AddonMessagesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);

  query = '';
  /** Type and id: each search brings new records. */
  selectedResult = '';

  readonly contacts = this.createSection(
    'contacts',
    'addon.messages.contacts',
    ({ siteId, preSets, from, count, choices }) =>
      this.provider.searchUsers(choices.query, true, from, count, siteId, preSets),
  );
  readonly nonContacts = this.createSection(
    'noncontacts',
    'addon.messages.noncontacts',
    ({ siteId, preSets, from, count, choices }) =>
      this.provider.searchUsers(choices.query, false, from, count, siteId, preSets),
  );
  readonly messages = this.createSection(
    'messages',
    'addon.messages.messages',
    ({ siteId, preSets, from, count, choices }) =>
      this.provider.searchMessages(choices.query, from, count, siteId, preSets),
  );
  readonly sections = [this.contacts, this.nonContacts, this.messages];

  private readonly observer = inject(CoreEventsProvider).on(
    AddonMessagesProvider.MEMBER_INFO_CHANGED_EVENT,
    ({ userId, userBlocked, userUnblocked }) => {
      if (userBlocked || userUnblocked) {
        this.sections
          .flatMap(({ list }) => list.items)
          .filter(({ id, userid = id }) => userid === userId)
          .forEach((result) => (result.isblocked = !!userBlocked));
      }
    },
    inject(CoreSitesProvider).getCurrentSiteId(),
  );

  get displayResults(): boolean {
    return !!this.query;
  }

  get displaySearching(): boolean {
    return this.displayResults && this.sections.some(({ list }) => !list.loaded);
  }

  get hasNone(): boolean {
    return this.sections.every(({ list }) => list.isEmpty);
  }

  ngOnDestroy(): void {
    this.observer.off();
  }

  async search(query: string): Promise<void> {
    this.query = query;
    this.selectedResult = '';
    await Promise.all(this.sections.map(({ list }) => list.choose({ query })));
    // Without an answer the results of the search before stand there again.
    this.query &&= this.contacts.list.choices.query;
  }

  clearSearch(): void {
    this.query = '';
    this.splitView.emptyDetails();
  }

  async loadMore(section: Section): Promise<void> {
    section.loadingMore = true;
    await section.list.loadMore();
    section.loadingMore = false;
  }

  async openConversation(section: Section, { id, userid = id, conversationid }: Result): Promise<void> {
    const place = conversationid ? { conversationId: conversationid } : { userId: userid };
    const message = section === this.messages ? id : undefined;
    if (await this.splitView.push('AddonMessagesDiscussionPage', { ...place, message })) {
      this.selectedResult = section.type + id;
    }
  }

  /** A name is no markup, but what marks the words that were searched for takes it for some. */
  protected getNameAsMarkup({ fullname }: Result): string {
    return this.textUtils.escapeHTML(fullname);
  }

  private createSection(
    type: Section['type'],
    titleString: string,
    fetch: CoreListLoaderOptions<Result, CoreListPart<Result>, Search>['fetch'],
  ): Section {
    const list = new CoreListLoader<Result, CoreListPart<Result>, Search>({
      choices: { query: '' },
      fetch,
      id: ({ id }) => id,
      pageSize: AddonMessagesProvider.USERS_PER_PAGE,
      errorMessage: 'addon.messages.errorsearch',
    });

    return { type, titleString, list, loadingMore: false };
  }
}
