import { Component, type OnDestroy, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFab } from '@ionic/angular/ion-fab';
import { IonFabButton } from '@ionic/angular/ion-fab-button';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreOfflineItemComponent } from '@components/offline-item/offline-item';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreListLoader, type CoreListPart } from '@providers/loader/list-loader';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { AddonModForumProvider, type AddonModForumSortOrder } from '../../providers/forum';
import { AddonModForumHelperProvider } from '../../providers/helper';
import {
  type AddonModForumOfflineDiscussionRecord,
  AddonModForumOfflineProvider,
  isDiscussion,
} from '../../providers/offline';
import { AddonModForumSyncProvider } from '../../providers/sync';
import type { AddonModForumAccessInfoRecord, AddonModForumDiscussionRecord, AddonModForumRecord } from '../../server';

interface Answer extends CoreListPart<AddonModForumDiscussionRecord> {
  forum: AddonModForumRecord;
  access: AddonModForumAccessInfoRecord;
  order: AddonModForumSortOrder;
}

interface Part extends Answer {
  unsent: AddonModForumOfflineDiscussionRecord[];
}

/** The discussions of a forum, with the open one beside them. */
@Component({
  selector: 'addon-mod-forum-index',
  imports: [
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CoreOfflineItemComponent,
    CorePipesModule,
    CoreUserComponentsModule,
    IonContent,
    IonFab,
    IonFabButton,
  ],
  templateUrl: 'index.html',
  styleUrl: 'index.scss',
})
export class AddonModForumIndexComponent
  extends CoreCourseActivityIndexBaseComponent<AddonModForumRecord>
  implements OnDestroy
{
  @ViewChild(CoreSplitViewComponent) private splitView!: CoreSplitViewComponent;

  readonly component = AddonModForumProvider.COMPONENT;
  override readonly refreshText = 'addon.mod_forum.refreshdiscussions';
  forum?: AddonModForumRecord;
  offlineDiscussions: AddonModForumOfflineDiscussionRecord[] = [];
  canAddDiscussion = false;
  readonly addDiscussionText = this.translate.instant('addon.mod_forum.addanewdiscussion');
  canPin = false;
  availabilityMessage = '';
  sortOrderSelectorExpanded = false;
  /** The entry that stands beside the list: a discussion, or the `localId` of an unsent one; 0 for none. */
  selectedDiscussion = 0;

  protected override readonly sync = inject(AddonModForumSyncProvider);
  protected override readonly hasRatedItems = true;
  private readonly forums = inject(AddonModForumProvider);
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly helper = inject(AddonModForumHelperProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly offline = inject(AddonModForumOfflineProvider);
  readonly author = this.helper.getAuthor();

  readonly content = new CoreListLoader<
    AddonModForumDiscussionRecord,
    Part,
    { order?: AddonModForumSortOrder },
    Answer
  >({
    choices: {},
    fetch: async ({ siteId, preSets, unchosen, from, count, choices }) => {
      const id = this.module.instance;
      const order = choices.order ?? (await this.forums.getSelectedSortOrder());
      const [{ forum, access }, { discussions, canloadmore }] = await Promise.all([
        this.forums.getForum(this.module.id, siteId, unchosen),
        this.forums.getDiscussions(id, order.value, from, count, siteId, preSets),
      ]);

      return { items: discussions, canLoadMore: canloadmore, forum, access, order };
    },
    addOwnWork: async (part, { getItems }) => {
      const known = new Set(part.items.map(({ discussion }) => discussion));
      const items = await getItems(this.offline, this.module.instance);
      const isListed = ({ answer }: AddonModForumOfflineDiscussionRecord): boolean =>
        !!answer?.discussionids?.some((id: number) => known.has(id));
      const withNewTitle = (entry: AddonModForumDiscussionRecord): AddonModForumDiscussionRecord => {
        const change = items.findLast(
          ({ work, answer, isRefused }) =>
            !isRefused &&
            (work.kind === 'edit' ? work.postid === entry.id : answer?.discussionids?.includes(entry.discussion)),
        );

        return change ? { ...entry, subject: change.work.subject } : entry;
      };

      return {
        ...part,
        items: part.items.map(withNewTitle),
        unsent: items.filter(isDiscussion).filter((item) => !isListed(item)),
      };
    },
    changesAt: ({ forum }) => [forum.duedate, forum.cutoffdate],
    invalidate: (siteId) => this.forums.invalidateForum(this.module.id, siteId),
    onShown: ({ forum, access, unsent, items }) => {
      const isFirst = !this.forum;
      this.forum = forum;
      this.offlineDiscussions = unsent;
      this.canAddDiscussion = !!access.canstartdiscussion;
      this.canPin = !!access.canpindiscussions;
      this.availabilityMessage = this.helper.getAvailabilityMessage(forum, this.time.timestamp());
      this.description = forum.intro || this.description;
      this.dataRetrieved.emit(forum);
      if (isFirst) {
        if (this.canAddDiscussion) {
          void this.forums.prepareNewDiscussion(forum, this.siteId).catch(() => undefined);
        }
        void this.sendWaiting().catch(() => undefined);
        if (items.length && this.splitView.isOn()) {
          void this.openDiscussion(items[0].discussion, items[0]);
        }
      }
    },
    id: ({ discussion }) => discussion,
    pageSize: AddonModForumProvider.DISCUSSIONS_PER_PAGE,
    errorMessage: 'addon.mod_forum.errorgetforum',
  });

  private readonly observers = [
    this.events.on(
      AddonModForumProvider.VIEW_DISCUSSION_EVENT,
      ({ forumId, discussion }) => {
        if (forumId === this.forum?.id) {
          this.selectedDiscussion = discussion;
        }
      },
      this.siteId,
    ),
    this.events.on(
      AddonModForumProvider.CHANGE_DISCUSSION_EVENT,
      ({ forumId, discussionId, changes, isGone }) => {
        if (forumId === this.forum?.id) {
          this.content.changeAnswer(({ items }) => {
            const index = items.findIndex(({ discussion }) => discussion === discussionId);
            if (isGone && index >= 0) {
              items.splice(index, 1);
            } else {
              Object.assign(items[index] ?? {}, changes);
            }
          });
          // The order may be another one now, or the number of replies. Reading changes neither.
          if (changes.numunread === undefined) {
            void this.content.reload();
          }
        }
      },
      this.siteId,
    ),
  ];

  get selectedSortOrder(): AddonModForumSortOrder | undefined {
    return this.content.value?.order;
  }

  get discussions(): AddonModForumDiscussionRecord[] {
    return this.content.items;
  }

  override ngOnDestroy(): void {
    super.ngOnDestroy();
    this.observers.forEach((observer) => observer.off());
  }

  /** @param discussion As the list has it. One that was just posted isn't there yet. */
  async openDiscussion(discussionId: number, discussion?: AddonModForumDiscussionRecord): Promise<void> {
    const isOpen = await this.splitView.push('AddonModForumDiscussionPage', {
      courseId: this.courseId,
      cmId: this.module.id,
      forumId: this.forum!.id,
      discussion,
      discussionId,
      trackPosts: this.forum!.istracked,
    });
    // The user may stay with what is being written in another one.
    if (isOpen) {
      this.selectedDiscussion = discussionId;
    }
  }

  /** @param localId Of one that the site doesn't have yet. */
  async openNewDiscussion(localId?: number): Promise<void> {
    const isOpen = await this.splitView.push('AddonModForumNewDiscussionPage', {
      courseId: this.courseId,
      cmId: this.module.id,
      forumId: this.forum!.id,
      localId,
    });
    if (isOpen) {
      this.selectedDiscussion = localId ?? 0;
    }
  }

  async showOptionsMenu(event: Event, discussion: AddonModForumDiscussionRecord): Promise<void> {
    const { canPin } = this;
    await this.navigator.openPopover('AddonForumDiscussionOptionsMenuComponent', { discussion, canPin }, event);
  }

  async showSortOrderSelector(): Promise<void> {
    this.sortOrderSelectorExpanded = true;
    const { data } = await this.navigator.openModal('AddonModForumSortOrderSelectorPage', {
      sortOrders: this.forums.getAvailableSortOrders(),
      selected: this.selectedSortOrder?.value,
    });
    this.sortOrderSelectorExpanded = false;
    if (data && data.value !== this.selectedSortOrder?.value) {
      await this.content.choose({ order: data });
      if (this.selectedSortOrder === data) {
        void this.forums.setSelectedSortOrder(data).catch(() => undefined);
      }
    }
  }

  /** Whoever comes back to it needn't wait for the background. */
  private async sendWaiting(): Promise<void> {
    await this.checkOffline();
    if (this.hasOffline) {
      await this.synchronise(false);
    }
  }

  /** In seconds. */
  protected getLastPost({ created, timemodified }: AddonModForumDiscussionRecord): number {
    return Math.max(created, timemodified);
  }
}
