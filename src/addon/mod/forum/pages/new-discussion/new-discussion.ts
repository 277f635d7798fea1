import { Component, type OnInit, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreGroupMode, type CoreGroupRecord, CoreGroupsProvider } from '@providers/groups';
import { type CoreLoad, CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { AddonModForumTypedPost } from '../../classes/typed-post';
import { AddonModForumPostFieldsComponent } from '../../components/post-fields/post-fields';
import { AddonModForumProvider } from '../../providers/forum';
import { AddonModForumHelperProvider } from '../../providers/helper';
import { type AddonModForumDiscussionWork, AddonModForumOfflineProvider } from '../../providers/offline';
import type { AddonModForumAccessInfoRecord, AddonModForumRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModForumNewDiscussionPage: {
      courseId: number;
      cmId: number;
      forumId: number;
      /** Of a discussion that the site doesn't have yet, to change it. */
      localId?: number;
    };
  }
}

interface Content {
  forum: AddonModForumRecord;
  access: AddonModForumAccessInfoRecord;
  groups: CoreGroupRecord[];
  showGroups: boolean;
}

/** Where the user begins a discussion, or changes one that the site doesn't have yet. */
@Component({
  selector: 'page-addon-mod-forum-new-discussion',
  imports: [
    AddonModForumPostFieldsComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    FormsModule,
    IonButton,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'new-discussion.html',
  styleUrl: '../../components/form.scss',
})
export class AddonModForumNewDiscussionPage implements OnInit {
  private readonly params = inject(CoreNavParams<'AddonModForumNewDiscussionPage'>).data;
  readonly courseId = this.params.courseId;
  readonly cmId = this.params.cmId;
  readonly forumId = this.params.forumId;
  readonly component = AddonModForumProvider.COMPONENT;

  forum?: AddonModForumRecord;
  accessInfo: Partial<AddonModForumAccessInfoRecord> = {};
  groups: CoreGroupRecord[] = [];
  showGroups = false;
  showForm = false;
  canPin = false;
  canCreateAttachments = true;
  advanced?: boolean;

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly forums = inject(AddonModForumProvider);
  private readonly groupsProvider = inject(CoreGroupsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  readonly content = new CoreLoader<Content>({
    fetch: (load) => this.fetch(load),
    invalidate: async (siteId) => {
      await Promise.all([
        this.groupsProvider.invalidateActivityGroupInfo(this.cmId, siteId),
        this.forums.invalidateCanAddDiscussion(this.forumId, siteId),
      ]);
    },
    onShown: (content) => this.show(content),
    hasUnsaved: () => this.form.isInUse,
    errorMessage: 'addon.mod_forum.errorgetforum',
  });

  readonly form = new CoreForm<AddonModForumDiscussionWork>({
    offline: inject(AddonModForumOfflineProvider),
    value: {
      kind: 'discussion',
      cmid: this.cmId,
      forumid: this.forumId,
      timecreated: inject(CoreTimeUtilsProvider).now(),
      subject: '',
      message: '',
      groupids: [0],
      subscribe: true,
      pinned: false,
    },
    localId: this.params.localId,
    check: inject(AddonModForumHelperProvider).checkPost,
    saved: (answer) => this.saved(answer as { discussionids: number[] } | undefined),
    removed: () => this.form.close(),
    canStillSave: async ({ siteId, preSets }) =>
      !!(await this.forums.getForum(this.cmId, siteId, preSets)).access.canstartdiscussion,
  });
  readonly data = new AddonModForumTypedPost(this.form);

  /** Where the discussion goes when it is posted to each group. */
  get groupIds(): number[] {
    return this.groups.map(({ id }) => id).filter((id) => id !== AddonModForumProvider.ALL_PARTICIPANTS);
  }

  get postToAllGroups(): boolean {
    return this.form.value.groupids.length > 1;
  }

  set postToAllGroups(isForAll: boolean) {
    this.choose(isForAll ? this.groupIds : this.groupIds.slice(0, 1));
  }

  get groupId(): number {
    return this.form.value.groupids[0];
  }

  set groupId(id: number) {
    this.choose([id]);
  }

  async ngOnInit(): Promise<void> {
    await this.content.load();
  }

  /** The groups that the user belongs to. */
  filterGroups(forumGroups: CoreGroupRecord[], userGroups: CoreGroupRecord[]): CoreGroupRecord[] {
    return forumGroups.filter(({ id }) => userGroups.some((group) => group.id === id));
  }

  /**
   * Puts all participants at the head of the groups.
   *
   * @param check Only if the user may write to them. What else the user may do becomes known with that.
   */
  async addAllParticipantsOption(
    groups: CoreGroupRecord[],
    check: boolean,
    { siteId, preSets }: Partial<CoreLoad> = {},
  ): Promise<CoreGroupRecord[]> {
    if (!this.forums.isAllParticipantsFixed()) {
      return groups;
    }
    if (check) {
      try {
        const rights = await this.forums.canAddDiscussionToAll(this.forumId, siteId, preSets);
        this.canPin = !!rights.canpindiscussions;
        this.canCreateAttachments = !!rights.cancreateattachment;
        if (!rights.status) {
          return groups;
        }
      } catch {
        return groups;
      }
    }
    groups.unshift({
      id: AddonModForumProvider.ALL_PARTICIPANTS,
      name: this.translate.instant('core.allparticipants'),
      courseid: this.courseId,
    });

    return groups;
  }

  private async fetch(load: CoreLoad): Promise<Content> {
    const { siteId, preSets } = load;
    const [{ forum, access }, mode] = await Promise.all([
      this.forums.getForum(this.cmId, siteId, preSets),
      this.groupsProvider.getActivityGroupMode(this.cmId, siteId, preSets),
    ]);
    const showGroups = mode !== CoreGroupMode.None;
    const groups = showGroups ? await this.groupsProvider.getActivityAllowedGroups(this.cmId, siteId, preSets) : [];
    const all = await this.addAllParticipantsOption([...groups], true, load);
    // Everybody reads what visible groups write. That doesn't make them members.
    const isOnlyMember = mode === CoreGroupMode.Visible && all.length === groups.length;

    return {
      forum,
      access,
      showGroups,
      groups: isOnlyMember
        ? this.filterGroups(all, await this.groupsProvider.getUserGroupsInCourse(this.courseId, siteId, preSets))
        : all,
    };
  }

  private show({ forum, access, groups, showGroups }: Content): void {
    this.forum = forum;
    this.accessInfo = access;
    this.showGroups = showGroups;
    this.groups = showGroups ? groups : [];
    const { groupids } = this.form.value;
    if (!groupids.every((group) => groups.some(({ id }) => id === group))) {
      // Everybody is only chosen by the user.
      this.choose([this.groupIds[0] ?? groups[0]?.id ?? 0]);
    }
    // Who had no group may have joined one since.
    this.showForm ||= !showGroups || groups.length > 0;
    // Nobody should overlook who will read it.
    this.advanced ??= (groups.length > 1 && showGroups) || undefined;
  }

  private choose(groupids: number[]): void {
    const groups = this.groups.filter(({ id }) => groupids.includes(id));
    Object.assign(this.form.value, { groupids, groupname: groups.map(({ name }) => name).join(', ') });
  }

  private saved(answer?: { discussionids: number[] }): void {
    const { forumId, cmId } = this;
    const { groupids, timecreated } = this.form.value;
    const discussionIds = answer?.discussionids;
    if (discussionIds && discussionIds.length < groupids.length) {
      this.domUtils.showErrorModal('addon.mod_forum.errorposttoallgroups', true);
    }
    const notice = { forumId, cmId, discussionIds, discTimecreated: timecreated };
    this.events.trigger(AddonModForumProvider.NEW_DISCUSSION_EVENT, notice, this.content.siteId);
    this.form.close();
  }
}
