import { Component, type OnInit, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import type { CoreUserSummaryRecord } from '@core/user/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreListLoader } from '@providers/loader/list-loader';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreSitesProvider } from '@providers/sites';

import { type AddonMessagesListedConversation, withUnsent } from '../../classes/unsent';
import { AddonMessagesGroupPictureComponent } from '../../components/group-picture/group-picture';
import { AddonMessagesBadge } from '../../providers/badge';
import { AddonMessagesProvider } from '../../providers/messages';
import { type AddonMessagesOfflineMessage, AddonMessagesOfflineProvider } from '../../providers/offline';
import type { AddonMessagesConversationRecord, AddonMessagesCountsRecord, AddonMessagesSection } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonMessagesGroupConversationsPage: object;
  }
}

interface Overview extends AddonMessagesCountsRecord {
  items: AddonMessagesOfflineMessage[];
  people: Map<number, CoreUserSummaryRecord>;
}

/** One of the three lists, of which one is open at a time. */
interface Section {
  name: AddonMessagesSection;
  title: string;
  emptyMessage: string;
  list: CoreListLoader<AddonMessagesConversationRecord>;
  rows: AddonMessagesListedConversation[];
  count: number;
  unread: number;
  expanded: boolean;
}

const PAGE_SIZE = 30;

/** The user's conversations. */
@Component({
  selector: 'page-addon-messages-group-conversations',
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
  templateUrl: 'group-conversations.html',
  styleUrls: ['../../rows.scss', 'group-conversations.scss'],
})
export class AddonMessagesGroupConversationsPage implements OnInit {
  @ViewChild(CoreSplitViewComponent) private splitView?: CoreSplitViewComponent;

  private readonly badge = inject(AddonMessagesBadge);
  private readonly messages = inject(AddonMessagesProvider);
  private readonly nav = inject(CoreNavController);
  private readonly offline = inject(AddonMessagesOfflineProvider);
  private readonly sites = inject(CoreSitesProvider);

  readonly typeGroup = AddonMessagesProvider.MESSAGE_CONVERSATION_TYPE_GROUP;
  selectedConversationId?: number;
  selectedUserId?: number;

  readonly favourites = this.createSection('favourites', 'core.favourites', 'addon.messages.nofavourites');
  readonly group = this.createSection(
    'group',
    'addon.messages.groupconversations',
    'addon.messages.nogroupconversations',
  );
  readonly individual = this.createSection(
    'individual',
    'addon.messages.individualconversations',
    'addon.messages.noindividualconversations',
  );
  readonly sections = [this.favourites, this.group, this.individual];

  readonly overview = new CoreLoader<Overview, unknown, AddonMessagesCountsRecord>({
    fetch: ({ siteId, preSets }) => this.messages.getCounts(siteId, preSets),
    addOwnWork: async (counts, { siteId, getItems }) => {
      const items = await this.messages.withConversations(await getItems(this.offline), siteId);

      return { ...counts, items, people: await this.findPeople(items, siteId) };
    },
    invalidate: (siteId) => this.messages.invalidateConversations(siteId),
    onShown: (overview) => this.show(overview),
    reloadOn: [AddonMessagesProvider.CONVERSATION_CHANGED_EVENT, AddonMessagesProvider.MEMBER_INFO_CHANGED_EVENT],
    errorMessage: 'addon.messages.errorwhileretrievingdiscussions',
  });

  private hasOpened = false;

  async ngOnInit(): Promise<void> {
    await this.overview.load();
    await this.openSection?.list.load();
    const [first] = this.openSection?.rows ?? [];
    if (first && this.splitView?.isOn() && !this.hasSelected) {
      await this.gotoConversation(first);
    }
    // Without a connection they can be opened later, too.
    this.sections.filter(({ list }) => !list.loaded).forEach(({ list }) => void list.load());
  }

  /** Whoever looks here expects a message of this moment. */
  ionViewDidEnter(): void {
    void this.badge.check();
  }

  private get openSection(): Section | undefined {
    return this.sections.find(({ expanded }) => expanded);
  }

  private get hasSelected(): boolean {
    return !!(this.selectedConversationId || this.selectedUserId);
  }

  async refresh(refresher?: { complete(): unknown } | null): Promise<void> {
    await this.overview.refresh();
    await this.openSection?.list.refresh();
    refresher?.complete();
  }

  get contactRequestsCount(): number {
    return this.overview.value?.requests ?? 0;
  }

  gotoContacts(): void {
    void this.nav.push('AddonMessagesContactsPage', {});
  }

  gotoSearch(): void {
    void this.nav.push('AddonMessagesSearchPage', {});
  }

  gotoSettings(): void {
    void this.nav.push('AddonMessagesSettingsPage', {});
  }

  toggle(section: Section): void {
    this.expand(section.expanded ? undefined : section);
  }

  async gotoConversation({ id, userid, name }: AddonMessagesListedConversation): Promise<void> {
    // The user may stay with what is being written in another one.
    if (
      await this.splitView?.push('AddonMessagesDiscussionPage', {
        conversationId: id,
        userId: userid,
        isGroup: !userid,
        title: name,
      })
    ) {
      this.selectedConversationId = id;
      this.selectedUserId = userid;
    }
  }

  protected isSelected({ id, userid }: AddonMessagesListedConversation): boolean {
    return (!!id && id === this.selectedConversationId) || (!!userid && userid === this.selectedUserId);
  }

  protected keyOf({ id, userid }: AddonMessagesListedConversation): string {
    return id ? String(id) : `user-${userid}`;
  }

  /** What is new decides which section opens first. */
  private calculateExpandedStatus(): void {
    const { favourites, group, individual } = this;
    if (favourites.count && !group.unread && !individual.unread) {
      this.expand(favourites);
    } else {
      this.expand(group.count && !individual.unread ? group : individual);
    }
  }

  private expand(wanted?: Section): void {
    this.sections.forEach((section) => (section.expanded = section === wanted));
    // It may have been loaded long ago, or in vain.
    void (wanted?.list.error ? wanted.list.tryAgain() : wanted?.list.load());
  }

  private show({ sections }: Overview): void {
    this.sections.forEach((section) => Object.assign(section, sections[section.name]));
    if (!this.hasOpened) {
      this.hasOpened = true;
      this.calculateExpandedStatus();
    }
    this.arrange();
  }

  private createSection(name: AddonMessagesSection, title: string, emptyMessage: string): Section {
    const list = new CoreListLoader<AddonMessagesConversationRecord>({
      fetch: async ({ siteId, preSets, from, count }) => {
        const { conversations, canloadmore } = await this.messages.getConversations(name, from, count, siteId, preSets);

        return { items: conversations, canLoadMore: canloadmore };
      },
      invalidate: (siteId) => this.messages.invalidateConversations(siteId),
      id: ({ id }) => id,
      pageSize: PAGE_SIZE,
      onShown: () => this.arrange(),
      reloadOn: [AddonMessagesProvider.CONVERSATION_CHANGED_EVENT, AddonMessagesProvider.MEMBER_INFO_CHANGED_EVENT],
      errorMessage: 'addon.messages.errorwhileretrievingdiscussions',
    });

    return { name, title, emptyMessage, list, rows: [], count: 0, unread: 0, expanded: false };
  }

  private arrange(): void {
    const { items = [], people = new Map() } = this.overview.value ?? {};
    for (const section of this.sections) {
      const others = this.sections.filter((other) => other !== section).flatMap(({ list }) => list.items);
      section.rows = withUnsent(section.name, section.list.items, others, items, people);
    }
  }

  /** Whom the unsent messages are for, as far as the device knows them. */
  private async findPeople(
    items: AddonMessagesOfflineMessage[],
    siteId: string,
  ): Promise<Map<number, CoreUserSummaryRecord>> {
    const ids = [...new Set(items.flatMap(({ work }) => ('touserid' in work ? [work.touserid] : [])))];
    const site = await this.sites.getSite(siteId);
    const found = await Promise.all(ids.map((id) => site.findPerson(id)));

    return new Map(found.flatMap((person) => (person ? [[person.id, person]] : [])));
  }
}
