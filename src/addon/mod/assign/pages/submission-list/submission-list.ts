import { Component, ElementRef, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';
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
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { type CoreGroupInfoRecord, CoreGroupsProvider } from '@providers/groups';
import { type CoreLoad, CoreLoader } from '@providers/loader/loader';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavParams } from '@providers/nav/page-view';

import { inGroup } from '../../classes/participants';
import { AddonModAssignProvider } from '../../providers/assign';
import { AddonModAssignHelperProvider } from '../../providers/helper';
import { AddonModAssignOfflineProvider } from '../../providers/offline';
import type { AddonModAssignAssignRecord, AddonModAssignParticipantRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModAssignSubmissionListPage: {
      moduleId: number;
      courseId: number;
      /** Only submissions of this kind; all participants without it. */
      status?: string;
      groupId?: number;
    };
  }
}

/** One row of the list. */
export interface AddonModAssignSubmissionListEntryRecord extends AddonModAssignParticipantRecord {
  noGroups: boolean;
  manyGroups: boolean;
  statusTranslated: string;
  statusColor: string;
  gradingStatusTranslationId: string;
  gradingColor: string;
}

interface Content {
  assign: AddonModAssignAssignRecord;
  groupInfo: CoreGroupInfoRecord;
  participants: AddonModAssignParticipantRecord[];
  hidesParticipants: boolean;
}

/** What the participants of an assignment have handed in, for those who grade it. */
@Component({
  selector: 'page-addon-mod-assign-submission-list',
  imports: [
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
  templateUrl: 'submission-list.html',
  styleUrl: 'submission-list.scss',
})
export class AddonModAssignSubmissionListPage implements OnInit, OnDestroy {
  @ViewChild(CoreSplitViewComponent) private splitviewCtrl!: CoreSplitViewComponent;

  private readonly params = inject(CoreNavParams<'AddonModAssignSubmissionListPage'>).data;
  groupId = this.params.groupId ?? 0;
  entries: AddonModAssignSubmissionListEntryRecord[] = [];
  /** The row whose submission is open. */
  selectedSubmissionId?: number;

  private readonly assignments = inject(AddonModAssignProvider);
  private readonly announcer = inject(CoreAnnouncer);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly groups = inject(CoreGroupsProvider);
  private readonly helper = inject(AddonModAssignHelperProvider);
  private readonly offline = inject(AddonModAssignOfflineProvider);
  /** What was graded or handed in since stays where it is, so that nobody loses the place. */
  private readonly listed = new Map<number, AddonModAssignSubmissionListEntryRecord>();

  readonly content = new CoreLoader<Content>({
    fetch: (load) => this.getContent(load),
    addOwnWork: async (answer, { getItems }) => ({
      ...answer,
      participants: this.assignments.withGrades(answer.participants, await getItems(this.offline, answer.assign.id)),
    }),
    invalidate: async (siteId) => {
      const { assign } = this.content.value ?? {};
      await Promise.all([
        this.assignments.invalidateAssignments(this.params.courseId, siteId),
        this.groups.invalidateActivityGroupInfo(this.params.moduleId, siteId),
        assign && this.assignments.invalidateSubmissions(assign.id, siteId),
      ]);
    },
    onShown: ({ groupInfo }) => {
      // The user may have chosen another one since the site was asked.
      this.groupId = this.groups.validateGroupId(this.groupId, groupInfo);
      this.list();
    },
    isEmpty: () => !this.entries.length,
    errorMessage: 'addon.mod_assign.errorloadsubmissions',
  });
  private readonly gradedObserver = inject(CoreEventsProvider).on(
    AddonModAssignProvider.GRADED_EVENT,
    ({ assignmentId, userId }) => {
      // Who is quicker than the site enters the next grade by then.
      if (assignmentId === this.content.value?.assign.id && userId === this.selectedSubmissionId) {
        this.goToNext();
      }
    },
    this.content.siteId,
  );

  get groupInfo(): CoreGroupInfoRecord | undefined {
    return this.content.value?.groupInfo;
  }

  ngOnInit(): void {
    void this.content.load();
  }

  ngOnDestroy(): void {
    this.gradedObserver.off();
  }

  setGroup(groupId: number): void {
    this.groupId = groupId;
    this.listed.clear();
    this.list();
  }

  /** The user wants to see what is to be done now. */
  async refreshList(refresher?: { complete(): unknown }): Promise<void> {
    this.listed.clear();
    await this.content.refresh(refresher);
  }

  async loadSubmission(entry: AddonModAssignSubmissionListEntryRecord): Promise<void> {
    const { submitid, blindid, status, gradingstatus, needsgrading } = entry;
    const { moduleId, courseId } = this.params;
    // What is there to be graded is read first.
    const showGrade =
      status === AddonModAssignProvider.SUBMISSION_STATUS_NEW || (gradingstatus === 'graded' && !needsgrading);
    const page = { moduleId, courseId, submitId: submitid, blindId: blindid, showGrade };
    // The user may stay with what is being written about another submission.
    if (await this.splitviewCtrl.push('AddonModAssignSubmissionReviewPage', page)) {
      this.selectedSubmissionId = submitid;
    }
  }

  /** Who grades by keyboard finds the next row under the enter key. */
  private goToNext(): void {
    const row = this.element.querySelector('.core-split-item-selected')?.nextElementSibling;
    const button = row?.shadowRoot?.querySelector<HTMLElement>('button');
    if (this.splitviewCtrl.isOn()) {
      void this.announcer.moveFocusTo(() => button);
    }
  }

  private async getContent({ siteId, preSets }: CoreLoad): Promise<Content> {
    const { moduleId, courseId } = this.params;
    const [assign, groupInfo] = await Promise.all([
      this.assignments.getAssignment(courseId, moduleId, siteId, preSets),
      this.groups.getActivityGroupInfo(moduleId, siteId, preSets),
    ]);

    return {
      assign,
      groupInfo,
      participants: await this.assignments.getSubmissions(assign.id, siteId, preSets),
      // The same answer once more.
      hidesParticipants: await this.assignments.hidesParticipants(assign.id, siteId, { lastKnown: true }),
    };
  }

  private list(): void {
    const { status } = this.params;
    const isMeant = (entry: AddonModAssignParticipantRecord): boolean =>
      status === AddonModAssignProvider.NEED_GRADING ? entry.needsgrading : !status || entry.status === status;
    this.entries = inGroup(this.content.value?.participants ?? [], this.groupId)
      .filter((entry) => isMeant(entry) || this.listed.has(entry.submitid))
      // A row that stays the same object keeps its place, and the focus.
      .map((entry) => Object.assign(this.listed.get(entry.submitid) ?? {}, this.describe(entry)));
    this.entries.forEach((entry) => this.listed.set(entry.submitid, entry));
  }

  private describe(entry: AddonModAssignParticipantRecord): AddonModAssignSubmissionListEntryRecord {
    const status = this.helper.describeSubmissionStatus(entry.status);
    const hasSubmission = entry.status !== AddonModAssignProvider.SUBMISSION_STATUS_NEW;
    const grading = this.helper.describeGradingStatus(
      hasSubmission || entry.gradingstatus === 'graded' ? entry.gradingstatus : '',
      entry.needsgrading,
    );

    return {
      ...entry,
      noGroups: !entry.groupids.length,
      manyGroups: entry.groupids.length > 1,
      statusTranslated: status.text,
      statusColor: status.color,
      gradingStatusTranslationId: grading.key,
      gradingColor: grading.color,
    };
  }
}
