import { Component, type DoCheck, ViewChild, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreGroupInfoRecord, CoreGroupsProvider } from '@providers/groups';
import { type CoreLoad, CoreLoader } from '@providers/loader/loader';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { inGroup, summarise } from '../../classes/participants';
import { AddonModAssignProvider } from '../../providers/assign';
import { AddonModAssignHelperProvider } from '../../providers/helper';
import { AddonModAssignOfflineProvider } from '../../providers/offline';
import { AddonModAssignSyncProvider } from '../../providers/sync';
import type {
  AddonModAssignAssignRecord,
  AddonModAssignGradingSummaryRecord,
  AddonModAssignParticipantRecord,
} from '../../server';
import { AddonModAssignSubmissionComponent } from '../submission/submission';

interface Content {
  assign: AddonModAssignAssignRecord;
  groupInfo?: CoreGroupInfoRecord;
  participants: AddonModAssignParticipantRecord[];
}

/** An assignment: what is to be done, and the user's own submission or the number of those that there are to grade. */
@Component({
  selector: 'addon-mod-assign-index',
  imports: [
    AddonModAssignSubmissionComponent,
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CorePipesModule,
    IonItem,
    IonLabel,
    IonList,
  ],
  templateUrl: 'index.html',
  styleUrl: 'index.scss',
})
export class AddonModAssignIndexComponent
  extends CoreCourseActivityIndexBaseComponent<AddonModAssignAssignRecord>
  implements DoCheck
{
  @ViewChild(AddonModAssignSubmissionComponent) private submission?: AddonModAssignSubmissionComponent;

  readonly component = AddonModAssignProvider.COMPONENT;
  override group = 0;
  summary?: AddonModAssignGradingSummaryRecord;
  /** Of the graders' rows. */
  timeRemaining = '';
  lateSubmissions = '';

  protected readonly submissionStatusDraft = AddonModAssignProvider.SUBMISSION_STATUS_DRAFT;
  protected readonly submissionStatusSubmitted = AddonModAssignProvider.SUBMISSION_STATUS_SUBMITTED;
  protected readonly needGrading = AddonModAssignProvider.NEED_GRADING;

  protected override readonly sync = inject(AddonModAssignSyncProvider);
  private readonly assignments = inject(AddonModAssignProvider);
  private readonly groups = inject(CoreGroupsProvider);
  private readonly helper = inject(AddonModAssignHelperProvider);
  private readonly offline = inject(AddonModAssignOfflineProvider);
  private readonly time = inject(CoreTimeUtilsProvider);

  readonly content = new CoreLoader<Content>({
    fetch: (load) => this.getContent(load),
    addOwnWork: async (answer, { getItems }) => ({
      ...answer,
      participants: this.assignments.withGrades(answer.participants, await getItems(this.offline, answer.assign.id)),
    }),
    invalidate: (siteId) =>
      Promise.all([
        this.assignments.invalidateAssignments(this.courseId, siteId),
        this.groups.invalidateActivityGroupInfo(this.module.id, siteId),
        this.assignments.invalidateSubmissions(this.getSyncId(), siteId),
      ]),
    onShown: (content) => {
      // The user may have chosen another one since the site was asked.
      this.group = content.groupInfo ? this.groups.validateGroupId(this.group, content.groupInfo) : 0;
      this.count(content);
      this.description = content.assign.intro || this.description;
      this.dataRetrieved.emit(content.assign);
    },
    changesAt: ({ assign: { duedate, cutoffdate } }) => [duedate, cutoffdate],
    reloadOn: [AddonModAssignProvider.GRADED_EVENT],
    errorMessage: 'core.course.erroropenmodule',
  });

  get assign(): AddonModAssignAssignRecord | undefined {
    return this.content.value?.assign;
  }

  get groupInfo(): CoreGroupInfoRecord | undefined {
    return this.content.value?.groupInfo;
  }

  get canViewAllSubmissions(): boolean {
    return !!this.assign?.canviewallsubmissions;
  }

  get canViewOwnSubmission(): boolean {
    return !!this.assign?.canviewownsubmission;
  }

  /** The text viewer lists the attachments, too. */
  override get showsExpandDescription(): boolean {
    return !!this.assign && (!!this.description || !!this.assign.introattachments?.length);
  }

  override expandDescription(): void {
    this.textUtils.expandText(
      this.translate.instant('core.description'),
      this.description,
      this.component,
      this.module.id,
      this.assign?.introattachments,
      true,
      'module',
      this.module.id,
      this.courseId,
    );
  }

  /** Less time remains each time. */
  ngDoCheck(): void {
    if (this.assign) {
      this.describeDates(this.assign);
    }
  }

  setGroup(group: number): void {
    this.group = group;
    this.count(this.content.value!);
  }

  /** @param status Only submissions of this kind. */
  goToSubmissionList(status?: string, count = 1): void {
    if (count) {
      void this.navCtrl?.push('AddonModAssignSubmissionListPage', {
        status,
        moduleId: this.module.id,
        courseId: this.courseId,
        groupId: this.group,
      });
    }
  }

  protected override async refresh(sync: boolean): Promise<void> {
    await Promise.all([super.refresh(sync), this.submission?.content.refresh()]);
  }

  protected override getSyncId(): number {
    return this.assign?.id ?? this.module.instance;
  }

  private async getContent({ siteId, preSets }: CoreLoad): Promise<Content> {
    if (!this.assign) {
      // Most users see their own submission below it. Its component then finds the answer on the way, or here.
      this.assignments.getSubmissionStatus(this.getSyncId(), undefined, siteId).catch(() => undefined);
    }
    const assign = await this.assignments.getAssignment(this.courseId, this.module.id, siteId, preSets);
    if (!assign.canviewallsubmissions) {
      return { assign, participants: [] };
    }
    const [groupInfo, participants] = await Promise.all([
      this.groups.getActivityGroupInfo(this.module.id, siteId, preSets),
      this.assignments.getSubmissions(assign.id, siteId, preSets),
    ]);

    return { assign, groupInfo, participants };
  }

  private count({ assign, participants }: Content): void {
    this.summary = summarise(inGroup(participants, this.group), assign);
  }

  private describeDates(assign: AddonModAssignAssignRecord): void {
    const { duedate = 0, cutoffdate = 0, submissionsenabled } = assign;
    const now = this.time.timestamp();
    this.timeRemaining = this.helper.describeTimeRemaining(assign, duedate, 0, now).text;
    this.lateSubmissions =
      duedate && duedate < now && cutoffdate && submissionsenabled !== false
        ? this.translate.instant(
            cutoffdate > now
              ? 'addon.mod_assign.latesubmissionsaccepted'
              : 'addon.mod_assign.nomoresubmissionsaccepted',
            { $a: this.time.formatDate(cutoffdate * 1000) },
          )
        : '';
  }
}
