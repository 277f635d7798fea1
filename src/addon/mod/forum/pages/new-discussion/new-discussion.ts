import { Component, type DoCheck, type OnDestroy, type OnInit, inject } from '@angular/core';
import { FormControl, FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreAttachment } from '@classes/attachment';
import { CoreError } from '@classes/errors';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CoreFormDraft } from '@directives/form-draft';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreFileUploaderProvider } from '@providers/fileuploader';
import { CoreGroupMode, type CoreGroupRecord, CoreGroupsProvider } from '@providers/groups';
import { type CoreLoad, CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSyncProvider } from '@providers/sync';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';
import { CoreUtilsProvider } from '@providers/utils/utils';

import { AddonModForumPostFieldsComponent } from '../../components/post-fields/post-fields';
import { AddonModForumProvider } from '../../providers/forum';
import { AddonModForumHelperProvider } from '../../providers/helper';
import { type AddonModForumOfflineDiscussionRecord, AddonModForumOfflineProvider } from '../../providers/offline';
import type { AddonModForumAccessInfoRecord, AddonModForumRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModForumNewDiscussionPage: {
      courseId: number;
      cmId: number;
      forumId: number;
      /** Of a discussion that the site doesn't have yet, to change it. */
      timeCreated?: number;
    };
  }
}

interface Content {
  forum: AddonModForumRecord;
  access: AddonModForumAccessInfoRecord;
  groups: CoreGroupRecord[];
  showGroups: boolean;
  /** The discussion that is changed. */
  item?: AddonModForumOfflineDiscussionRecord;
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
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'new-discussion.html',
  styleUrl: '../../components/form.scss',
})
export class AddonModForumNewDiscussionPage implements DoCheck, OnDestroy, OnInit {
  private readonly params = inject(CoreNavParams<'AddonModForumNewDiscussionPage'>).data;
  readonly courseId = this.params.courseId;
  readonly cmId = this.params.cmId;
  readonly forumId = this.params.forumId;
  readonly component = AddonModForumProvider.COMPONENT;

  newDiscussion = {
    subject: '',
    message: null as string | null,
    postToAllGroups: false,
    groupId: 0,
    subscribe: true,
    pin: false,
    files: [] as CoreAttachment[],
  };
  readonly messageControl = new FormControl<string | null>(null);
  forum?: AddonModForumRecord;
  accessInfo: AddonModForumAccessInfoRecord = {};
  groups: CoreGroupRecord[] = [];
  showGroups = false;
  showForm = false;
  /** The form holds a discussion that is kept on the device. */
  hasOffline = false;
  /** Why the site did not take it. */
  problem = '';
  canPin = false;
  canCreateAttachments = true;
  advanced = false;

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly forums = inject(AddonModForumProvider);
  private readonly groupsProvider = inject(CoreGroupsProvider);
  private readonly helper = inject(AddonModForumHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly offline = inject(AddonModForumOfflineProvider);
  private readonly splitView = inject(CoreSplitViewComponent, { optional: true });
  private readonly sync = inject(CoreSyncProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly uploader = inject(CoreFileUploaderProvider);
  private readonly utils = inject(CoreUtilsProvider);

  readonly content = new CoreLoader<Content>({
    fetch: (load) => this.fetch(load),
    invalidate: async (siteId) => {
      await Promise.all([
        this.groupsProvider.invalidateActivityGroupInfo(this.cmId, siteId),
        this.forums.invalidateCanAddDiscussion(this.forumId, siteId),
      ]);
    },
    show: (content) => this.show(content),
    errorMessage: 'addon.mod_forum.errorgetforum',
  });

  /** Names the discussion on the device, from the first time that it is posted. */
  private timeCreated = this.params.timeCreated || 0;
  /** What the form began with; nothing when the page may close without a question. */
  private originalData: typeof this.newDiscussion | null = null;
  private readonly siteId = this.content.siteId;
  private readonly operation = `new-discussion-${crypto.randomUUID()}`;
  private readonly draft = new CoreFormDraft<Partial<typeof this.newDiscussion> & { advanced?: boolean }>();
  /** As it was kept last. */
  private kept = '';

  get groupsLoaded(): boolean {
    return this.content.loaded;
  }

  /** Where the discussion goes when it is posted to each group. */
  get groupIds(): number[] {
    return this.groups.map(({ id }) => id).filter((id) => id !== AddonModForumProvider.ALL_PARTICIPANTS);
  }

  async ngOnInit(): Promise<void> {
    await this.content.load();
  }

  /** The message and the files are kept by their own parts of the form. */
  ngDoCheck(): void {
    if (this.originalData) {
      const { message: _, files: __, ...choices } = this.newDiscussion;
      const draft = { ...choices, advanced: this.advanced };
      const isNew = this.showForm && this.helper.hasPostDataChanged(this.newDiscussion, this.originalData);
      const text = isNew ? JSON.stringify(draft) : '';
      if (text !== this.kept) {
        this.kept = text;
        this.draft.set(text ? draft : undefined);
      }
    }
  }

  ngOnDestroy(): void {
    this.blockSync(false);
  }

  async ionViewCanLeave(): Promise<boolean> {
    if (this.helper.hasPostDataChanged(this.newDiscussion, this.originalData)) {
      await this.domUtils.showConfirm(this.translate.instant('core.confirmcanceledit'));
    }
    this.uploader.clearTmpFiles(this.newDiscussion.files);

    return true;
  }

  async add(): Promise<void> {
    const { subject, message, files, subscribe, pin, postToAllGroups, groupId } = this.newDiscussion;
    if (!this.showForm || !this.helper.isComplete(this.newDiscussion)) {
      return;
    }
    const groupids = postToAllGroups ? this.groupIds : [groupId];
    this.timeCreated ||= Date.now();
    const loading = this.domUtils.showModalLoading('core.sending', true);
    try {
      const discussion = {
        forumid: this.forumId,
        timecreated: this.timeCreated,
        subject: this.textUtils.escapeHTML(subject.trim()),
        message: this.textUtils.formatHtmlLines(message),
        groupids,
        groupname: this.groups
          .filter(({ id }) => groupids.includes(id))
          .map(({ name }) => name)
          .join(', '),
        subscribe,
        pinned: pin,
      };
      // Once it is kept, a crash must not bring the text back here, where it could be posted a second time.
      const ids = await this.helper.addNewDiscussion(discussion, files, this.siteId, () => (this.showForm = false));
      if (ids?.length === 0) {
        throw new CoreError('');
      }
      if (!ids) {
        this.domUtils.showToast('core.datastoredoffline', true, 3000, '', false);
      } else if (ids.length < groupids.length) {
        this.domUtils.showErrorModal('addon.mod_forum.errorposttoallgroups', true);
      }
      await this.returnToDiscussions(ids, this.timeCreated);
    } catch (error) {
      await this.goOn();
      this.domUtils.showErrorModalDefault(error, 'addon.mod_forum.cannotcreatediscussion', true);
    } finally {
      loading.dismiss();
    }
  }

  async discard(): Promise<void> {
    try {
      await this.domUtils.showConfirm(
        this.translate.instant('core.areyousure'),
        undefined,
        this.translate.instant('core.discard'),
      );
      if (!(await this.offline.deleteNewDiscussion(this.forumId, this.timeCreated, this.siteId))) {
        this.domUtils.showErrorModal('core.offline.sentmeanwhile', true);
      }
      await this.returnToDiscussions();
    } catch {
      // The user stays with it.
    }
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
    const [{ forum, access }, mode, item] = await Promise.all([
      this.forums.getForum(this.cmId, siteId, preSets),
      this.groupsProvider.getActivityGroupMode(this.cmId, siteId, preSets),
      this.timeCreated ? this.offline.getNewDiscussion(this.forumId, this.timeCreated, siteId) : undefined,
    ]);
    if (this.params.timeCreated && !item && !this.showForm) {
      throw new CoreError(this.translate.instant('core.offline.sentmeanwhile'));
    }
    const showGroups = mode !== CoreGroupMode.None;
    const groups = showGroups ? await this.groupsProvider.getActivityAllowedGroups(this.cmId, siteId, preSets) : [];
    const all = await this.addAllParticipantsOption([...groups], true, load);
    // Everybody reads what visible groups write. That doesn't make them members.
    const isOnlyMember = mode === CoreGroupMode.Visible && all.length === groups.length;

    return {
      forum,
      access,
      item,
      showGroups,
      groups: isOnlyMember
        ? this.filterGroups(all, await this.groupsProvider.getUserGroupsInCourse(this.courseId, siteId, preSets))
        : all,
    };
  }

  private show({ forum, access, groups, showGroups, item }: Content): void {
    Object.assign(this, { forum, accessInfo: access, showGroups, groups: showGroups ? groups : [] });
    // Who had no group may have joined one since.
    if (!this.originalData && (item || !showGroups || groups.length)) {
      this.showForm = true;
      // Nobody should overlook who will read it.
      this.advanced = groups.length > 1 && showGroups;
      if (item) {
        this.open(item);
      }
      this.originalData = this.utils.clone(this.newDiscussion);
      void this.recover();
    }
    this.checkGroup();
  }

  /** Everybody is only chosen by the user. */
  private checkGroup(): void {
    const { groups, groupIds, newDiscussion } = this;
    if (!groups.some(({ id }) => id === newDiscussion.groupId)) {
      newDiscussion.groupId = groupIds[0] ?? groups[0]?.id ?? 0;
    }
    newDiscussion.postToAllGroups &&= groupIds.length > 1;
  }

  private open({ work, files, problem }: AddonModForumOfflineDiscussionRecord): void {
    const { subject, message, groupids, subscribe, pinned } = work;
    this.newDiscussion = {
      subject: this.textUtils.decodeHTML(subject),
      message,
      postToAllGroups: groupids.length > 1,
      groupId: groupids[0],
      subscribe,
      pin: pinned,
      files: [...files],
    };
    this.messageControl.setValue(message);
    this.hasOffline = true;
    this.problem = problem?.message ?? '';
    this.advanced ||= files.length > 0;
    this.blockSync(true);
  }

  /** What a reload or a crash has cut short. */
  private async recover(): Promise<void> {
    const { advanced, ...choices } = (await this.draft.read()) ?? {};
    Object.assign(this.newDiscussion, choices);
    this.advanced ||= !!advanced;
    this.checkGroup();
  }

  /** The site did not take what stands in the form. It lies on the device then, so leaving loses nothing. */
  private async goOn(): Promise<void> {
    const item = await this.offline.getNewDiscussion(this.forumId, this.timeCreated, this.siteId);
    if (item) {
      this.uploader.clearTmpFiles(this.newDiscussion.files);
      this.open(item);
      this.originalData = this.utils.clone(this.newDiscussion);
    }
    this.showForm = true;
  }

  private async returnToDiscussions(discussionIds?: number[], discTimecreated?: number): Promise<void> {
    const { forumId, cmId, siteId } = this;
    const notice = { forumId, cmId, discussionIds, discTimecreated };
    this.events.trigger(AddonModForumProvider.NEW_DISCUSSION_EVENT, notice, siteId);
    this.uploader.clearTmpFiles(this.newDiscussion.files);
    this.blockSync(false);
    if (!this.splitView?.isOn()) {
      this.originalData = null;
      await this.nav.pop();

      return;
    }
    Object.assign(this.newDiscussion, { subject: '', message: null, files: [], postToAllGroups: false });
    Object.assign(this, { hasOffline: false, problem: '', timeCreated: 0, showForm: true });
    this.messageControl.setValue(null);
    this.originalData = this.utils.clone(this.newDiscussion);
    this.events.trigger(AddonModForumProvider.VIEW_DISCUSSION_EVENT, { forumId, discussion: 0 }, siteId);
  }

  /** The background doesn't send what the user is changing. */
  private blockSync(isBlocked: boolean): void {
    this.sync[isBlocked ? 'blockOperation' : 'unblockOperation'](
      this.component,
      this.forumId,
      this.operation,
      this.siteId,
    );
  }
}
