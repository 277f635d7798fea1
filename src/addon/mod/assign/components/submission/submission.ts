import { NgTemplateOutlet } from '@angular/common';
import { Component, Input, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { isSame, keepSame } from '@classes/versions';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreTabsComponent } from '@components/tabs/tabs';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import type { CoreUserSummaryRecord } from '@core/user/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { type CoreOwnWorkAccess, type CoreLoad, CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import type { CoreOfflineItem } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { takesGrade } from '../../classes/grade-form';
import { endOf } from '../../classes/opening';
import { AddonModAssignProvider } from '../../providers/assign';
import { AddonModAssignHelperProvider } from '../../providers/helper';
import {
  type AddonModAssignGradeWork,
  type AddonModAssignSubmissionWork,
  type AddonModAssignWork,
  AddonModAssignOfflineProvider,
} from '../../providers/offline';
import type {
  AddonModAssignAssignRecord,
  AddonModAssignFeedbackRecord,
  AddonModAssignLastAttemptRecord,
  AddonModAssignPluginRecord,
  AddonModAssignSubmissionRecord,
  AddonModAssignSubmissionStatusRecord,
} from '../../server';
import { AddonModAssignGradeComponent } from '../grade/grade';
import { AddonModAssignSubmissionPluginComponent } from '../submission-plugin/submission-plugin';
import { AddonModAssignGrading } from './grading';

interface Answer {
  assign: AddonModAssignAssignRecord;
  status: AddonModAssignSubmissionStatusRecord;
}

/** What the site and the device know of a submission, as the screen shows it. */
interface Content extends Answer {
  /** The user's own submission, while the site doesn't have it. */
  item?: CoreOfflineItem<AddonModAssignSubmissionWork>;
  gradeItem?: CoreOfflineItem<AddonModAssignGradeWork>;
  unsupportedEditPlugins: string[];
  isPreviousAttemptEmpty: boolean;
  userSubmission?: AddonModAssignSubmissionRecord;
  lastAttempt?: AddonModAssignLastAttemptRecord;
  feedback?: AddonModAssignFeedbackRecord;
  submissionPlugins: AddonModAssignPluginRecord[];
  user?: CoreUserSummaryRecord;
  membersToSubmit: (CoreUserSummaryRecord | number)[];
  blindMarking: boolean;
  isSubmittedForGrading: boolean;
  canEdit: boolean;
  canSubmit: boolean;
  submissionStatement: string;
  showErrorStatementEdit: boolean;
  showErrorStatementSubmit: boolean;
  submissionStatus: { text: string; color: string };
  /** `key` is that of a text. */
  gradingStatus: { key: string; color: string };
  workflowStatusTranslationId: string;
  attempts: { current: number; total?: number | string };
}

/** In milliseconds: the time that remains is told in minutes. */
const MINUTE = 60000;

/** One submission: how it stands, what is in it, and what its owner can do with it. */
@Component({
  selector: 'addon-mod-assign-submission',
  imports: [
    AddonModAssignGradeComponent,
    AddonModAssignSubmissionPluginComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    FormsModule,
    IonItem,
    IonLabel,
    IonList,
    NgTemplateOutlet,
  ],
  templateUrl: 'submission.html',
  styleUrl: 'submission.scss',
  providers: [AddonModAssignGrading],
})
export class AddonModAssignSubmissionComponent implements OnDestroy, OnInit {
  @Input() courseId!: number;
  @Input() moduleId!: number;
  /** Whose submission it is; the user who is signed in when there is none. */
  @Input() submitId?: number;
  /** Stands for a user whom the viewer may not know. */
  @Input() blindId?: number;
  @Input() showGrade = false;

  @ViewChild(CoreTabsComponent) private tabs?: CoreTabsComponent;

  readonly statusNew = AddonModAssignProvider.SUBMISSION_STATUS_NEW;
  readonly statusReopened = AddonModAssignProvider.SUBMISSION_STATUS_REOPENED;

  readonly submitModel = { submissionStatement: false };
  timeRemaining = '';
  timeRemainingClass = '';
  fromDate = '';

  readonly grading = inject(AddonModAssignGrading);
  private readonly assignments = inject(AddonModAssignProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly helper = inject(AddonModAssignHelperProvider);
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly offline = inject(AddonModAssignOfflineProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite()!;
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  private startsWithGrade?: boolean;
  private readonly clock = setInterval(() => this.shown && this.describeDates(this.shown), MINUTE);

  readonly content = new CoreLoader<Content, unknown, Answer>({
    fetch: (load) => this.read(load),
    addOwnWork: (answer, work) => this.addOwnWork(answer, work),
    invalidate: async (siteId) => {
      const { assign } = this;
      await Promise.all([
        this.assignments.invalidateAssignments(this.courseId, siteId),
        assign && this.assignments.invalidateSubmissionStatus(assign.id, siteId),
      ]);
    },
    onShown: (content) => {
      const { assign, feedback, gradeItem } = content;
      const status = { ...content.status, feedback };
      this.describeDates(content);
      void this.grading.show(
        assign,
        this.submitId ?? this.site.getUserId(),
        status.user,
        status,
        gradeItem,
        this.content.askedAt,
      );
    },
    changesAt: ({ assign: { allowsubmissionsfromdate, duedate, cutoffdate }, lastAttempt }) => [
      allowsubmissionsfromdate,
      duedate,
      cutoffdate,
      lastAttempt?.extensionduedate,
    ],
    // A teacher may no longer be one, and has a comment to copy.
    hasUnsaved: () => this.grading.form.isInUse,
    errorMessage: 'addon.mod_assign.errorloadsubmission',
  });

  /** Nothing until it is loaded. */
  get shown(): Content | undefined {
    return this.content.value;
  }

  get assign(): AddonModAssignAssignRecord | undefined {
    return this.shown?.assign;
  }

  get isOwn(): boolean {
    return !this.submitId || this.submitId === this.site.getUserId();
  }

  get isGrading(): boolean {
    return !this.isOwn;
  }

  /** The tab that is open first. */
  get selectedTab(): number {
    return this.startsWithGrade ? 1 : 0;
  }

  /** Handed in by its owner, and the site doesn't know yet. */
  get isSubmittedHere(): boolean {
    const { item } = this.shown ?? {};

    return !!item?.work.submitted && !item.isRefused;
  }

  /** What waits takes the place of what the site has. */
  get isReplaced(): boolean {
    const { item } = this.shown ?? {};

    return !!item?.work.plugindata && !item.isRefused;
  }

  ngOnInit(): void {
    void this.content.load();
  }

  ngOnDestroy(): void {
    clearInterval(this.clock);
  }

  /** The page that holds the submission has come to the screen, or was left. */
  pageEntered(): void {
    this.tabs?.viewDidEnter();
  }

  pageLeft(): void {
    this.tabs?.viewDidLeave();
  }

  async submitGrade(): Promise<boolean> {
    const isSaved = await this.grading.submit();
    if (!isSaved && !this.tabs?.allOpen()) {
      // There it says why, and the user may be reading the submission again.
      this.tabs?.selectTab(1);
    }

    return isSaved;
  }

  goToEdit(): void {
    const { moduleId, courseId, blindId } = this;
    void this.nav?.push('AddonModAssignEditPage', { moduleId, courseId, blindId });
  }

  /** The new attempt stays a draft until the user has looked at it. */
  async copyPrevious(): Promise<void> {
    if (await this.goOnWriting()) {
      return;
    }
    const { assign, userSubmission, status } = this.shown!;
    const loading = this.domUtils.showModalLoading();
    try {
      await this.offline.sendSubmission(
        {
          assignid: assign.id,
          courseid: this.courseId,
          timemodified: userSubmission!.timemodified,
          submitted: false,
          accepted: false,
        },
        this.content.siteId,
        await this.helper.copyPreviousAttempt(assign, status.previousattempt!),
      );
      loading.throwIfAbandoned();
      this.goToEdit();
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.mod_assign.errorsave', true);
    } finally {
      loading.dismiss();
    }
  }

  async submitForGrading(acceptStatement: boolean): Promise<void> {
    if (await this.goOnWriting()) {
      return;
    }
    const { assign, userSubmission, submissionStatement } = this.shown!;
    if (submissionStatement && !acceptStatement) {
      this.domUtils.showErrorModal('addon.mod_assign.acceptsubmissionstatement', true);

      return;
    }
    try {
      await this.domUtils.showConfirm(
        this.translate.instant('addon.mod_assign.confirmsubmission'),
        undefined,
        this.translate.instant('addon.mod_assign.submitassignment'),
      );
    } catch {
      return;
    }
    const loading = this.domUtils.showModalLoading('core.sending', true);
    try {
      const { siteId } = this.content;
      await this.assignments.submitForGrading(assign, userSubmission?.timemodified ?? 0, acceptStatement, siteId);
      this.events.trigger(
        AddonModAssignProvider.SUBMITTED_FOR_GRADING_EVENT,
        { assignmentId: assign.id, submissionId: userSubmission?.id, userId: this.site.getUserId() },
        siteId,
      );
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.mod_assign.errorsave', true);
    } finally {
      loading.dismiss();
    }
  }

  protected isUser(member: CoreUserSummaryRecord | number): member is CoreUserSummaryRecord {
    return typeof member === 'object';
  }

  /** Afterwards nobody may be able to save what is half-written here, so its writer sees that first. */
  private async goOnWriting(): Promise<boolean> {
    const { assign, canEdit, unsupportedEditPlugins } = this.shown!;
    const drafts = await this.offline.getDrafts(assign.id, this.content.siteId);
    const isWriting = drafts.some(({ draft }) => draft!.work.kind === 'submission');
    const canGoOn = isWriting && canEdit && !unsupportedEditPlugins.length;
    if (canGoOn) {
      this.goToEdit();
    }

    return canGoOn;
  }

  private async read({ siteId, preSets }: CoreLoad): Promise<Answer> {
    // How old the submission is doesn't depend on the rest.
    const rest = { ...preSets, onStored: undefined };
    const assign = await this.assignments.getAssignment(this.courseId, this.moduleId, siteId, rest);

    return {
      assign,
      status: this.isOwn
        ? await this.assignments.getOwnSubmissionStatus(assign, siteId, preSets)
        : await this.assignments.getSubmissionStatus(assign.id, this.submitId, siteId, preSets),
    };
  }

  private async addOwnWork(
    { assign, status: known }: Answer,
    { siteId, getItems }: CoreOwnWorkAccess,
  ): Promise<Content> {
    const items = await getItems(this.offline, assign.id);
    const isMeant = ({ work }: { work: AddonModAssignWork }): boolean =>
      this.isOwn ? work.kind === 'submission' : work.kind === 'grade' && work.userid === this.submitId;
    const taken: AddonModAssignSubmissionStatusRecord | undefined = items.find(
      (item) => isMeant(item) && item.isTaken,
    )?.answer;
    // Somebody else may have come after the user, and before the site's answer.
    const status =
      taken && changedAt(known, this.isOwn) <= changedAt(taken, this.isOwn) ? { ...known, ...taken } : known;
    const waiting = items.find((item) => isMeant(item) && !item.isTaken);
    const item = this.isOwn ? this.offline.findSubmission(items, siteId) : undefined;
    const gradeItem = this.isOwn ? undefined : (waiting as CoreOfflineItem<AddonModAssignGradeWork> | undefined);
    // Who has begun to grade it goes on there.
    this.startsWithGrade ??=
      this.showGrade ||
      !!gradeItem ||
      (this.isGrading && (await this.offline.getDrafts(assign.id, siteId)).some(({ draft }) => isMeant(draft!)));
    const [unsupportedEditPlugins, isPreviousAttemptEmpty] = await Promise.all([
      this.helper.getUnsupportedEditPlugins(this.helper.getPluginsToEdit(assign, status.submission)),
      this.helper.isPreviousAttemptEmpty(assign, status.previousattempt),
    ]);

    return {
      assign,
      status,
      item,
      gradeItem,
      unsupportedEditPlugins,
      isPreviousAttemptEmpty,
      ...this.describe(assign, status, item),
    };
  }

  private describe(
    assign: AddonModAssignAssignRecord,
    {
      submission: newest,
      lastattempt,
      feedback,
      grading,
      user,
      memberstosubmit = [],
    }: AddonModAssignSubmissionStatusRecord,
    item?: CoreOfflineItem<AddonModAssignSubmissionWork>,
  ) {
    const { shown } = this;
    const known = shown?.userSubmission;
    // The same record isn't drawn anew while somebody reads it.
    const submission = isSame(newest, known) ? known : newest;
    // Graders also see what they have written since, which the record of a plugin lacks.
    const isWritten = !!grading?.cansave || !!shown?.status.grading?.cansave || !!shown?.gradeItem;
    const read = submission === known && !isWritten ? shown?.feedback?.plugins : undefined;
    const waiting = item && !item.isRefused ? item.work : undefined;
    const isSubmitted = submission?.status === AddonModAssignProvider.SUBMISSION_STATUS_SUBMITTED;
    const isOver = this.site.hasEnded(endOf(assign, lastattempt));
    // Otherwise it can be handed in again, such as with a statement that wasn't asked for then.
    const isTextRefused = !!item?.isRefused && !!item.work.plugindata;
    const isDraftHere = !!assign.submissiondrafts && !!waiting && !waiting.submitted;
    const needsStatement = !!assign.requiresubmissionstatement;
    const statement = (needsStatement && assign.submissionstatement) || '';
    const lacksStatement = needsStatement && !statement;
    const gradedAt = grading?.timemodified ?? 0;
    const isChanged = gradedAt > 0 && gradedAt < (submission?.timemodified ?? 0);
    const isDone = ['graded', 'released'].includes(lastattempt?.gradingstatus ?? '');
    const gradingStatus = this.helper.describeGradingStatus(
      submission ? lastattempt?.gradingstatus : '',
      this.isGrading && isSubmitted && takesGrade(grading) && (!isDone || isChanged),
    );
    const { ATTEMPT_REOPEN_METHOD_NONE, UNLIMITED_ATTEMPTS } = AddonModAssignProvider;
    const { attemptreopenmethod = ATTEMPT_REOPEN_METHOD_NONE } = assign;
    const { maxattempts = attemptreopenmethod === ATTEMPT_REOPEN_METHOD_NONE ? 1 : UNLIMITED_ATTEMPTS } = assign;

    return {
      userSubmission: submission,
      lastAttempt: lastattempt,
      feedback: feedback && { ...feedback, plugins: keepSame(feedback.plugins, read) },
      submissionPlugins: submission?.plugins ?? [],
      user: this.isOwn ? undefined : user,
      membersToSubmit: memberstosubmit,
      blindMarking: !this.isOwn && !user,
      isSubmittedForGrading: isSubmitted,
      // What waits on the device can be reached: the site decides when it gets it. Only what a teacher has locked is over.
      canEdit:
        this.isOwn &&
        !lastattempt?.locked &&
        ((!!lastattempt?.canedit && assign.submissionsenabled !== false && !isOver) || !!waiting),
      canSubmit:
        this.isOwn && !isTextRefused && !waiting?.submitted && ((!!lastattempt?.cansubmit && !isOver) || isDraftHere),
      submissionStatement: statement,
      showErrorStatementEdit: lacksStatement && !assign.submissiondrafts,
      showErrorStatementSubmit: lacksStatement && !!assign.submissiondrafts,
      submissionStatus: this.helper.describeSubmissionStatus(submission?.status),
      gradingStatus,
      workflowStatusTranslationId: gradingStatus.key.includes('markingworkflowstate') ? gradingStatus.key : '',
      attempts: {
        current: submission ? submission.attemptnumber + 1 : 0,
        total:
          maxattempts === UNLIMITED_ATTEMPTS
            ? this.translate.instant('addon.mod_assign.unlimitedattempts')
            : maxattempts,
      },
    };
  }

  private describeDates({ assign, lastAttempt, userSubmission, isSubmittedForGrading }: Content): void {
    const { allowsubmissionsfromdate = 0, duedate = 0 } = assign;
    const now = this.time.timestamp();
    const due = Math.max(duedate, lastAttempt?.extensionduedate ?? 0);
    const handedIn = isSubmittedForGrading ? userSubmission!.timemodified : 0;
    const remaining = this.helper.describeTimeRemaining(assign, duedate && due, handedIn, now);
    this.timeRemaining = remaining.text;
    this.timeRemainingClass = remaining.class;
    this.fromDate = allowsubmissionsfromdate > now ? this.time.formatDate(allowsubmissionsfromdate * 1000) : '';
  }
}

/** When its owner has changed a submission, or somebody has graded it, in seconds. */
function changedAt({ submission, grading }: AddonModAssignSubmissionStatusRecord, isOwn: boolean): number {
  return (isOwn ? submission : grading)?.timemodified ?? 0;
}
