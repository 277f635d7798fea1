import { Component, type OnInit, ViewChild, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToggle } from '@ionic/angular/ion-toggle';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { isWaiting } from '@providers/offline/item';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonModWorkshopAssessmentStrategyComponent } from '../../components/assessment-strategy/assessment-strategy';
import { AddonModWorkshopAssessmentComponent } from '../../components/assessment/assessment';
import { AddonModWorkshopSubmissionComponent } from '../../components/submission/submission';
import { AddonModWorkshopFeedbackComponent } from '../../components/feedback/feedback';
import { AddonModWorkshopHelperProvider, type AddonModWorkshopOption } from '../../providers/helper';
import {
  type AddonModWorkshopItem,
  AddonModWorkshopOfflineProvider,
  type AddonModWorkshopSubmissionEvaluationWork,
  type AddonModWorkshopSubmissionWork,
  isSubmission,
} from '../../providers/offline';
import { AddonModWorkshopProvider } from '../../providers/workshop';
import type {
  AddonModWorkshopAccessRecord,
  AddonModWorkshopAssessmentRecord,
  AddonModWorkshopPlace,
  AddonModWorkshopRecord,
  AddonModWorkshopSubmissionInfo,
  AddonModWorkshopSubmissionRecord,
} from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModWorkshopSubmissionPage: {
      module: CoreCourseModuleRecord;
      courseId: number;
      /** Missing for the user's own that the site doesn't have yet. */
      submissionId?: number;
      /** The submission is opened to be assessed. */
      assessmentId?: number;
    };
  }
}

interface Answer {
  place: AddonModWorkshopPlace;
  /** Nothing for what the site doesn't have, or can't tell now. */
  info?: AddonModWorkshopSubmissionInfo;
  assessment?: AddonModWorkshopAssessmentRecord;
}

interface Content extends Answer {
  items: AddonModWorkshopItem[];
}

let lastId = 0;

/** A submission with all that surrounds it: what others think of it, and where the user says so. */
@Component({
  selector: 'page-addon-mod-workshop-submission-page',
  imports: [
    AddonModWorkshopAssessmentComponent,
    AddonModWorkshopAssessmentStrategyComponent,
    AddonModWorkshopFeedbackComponent,
    AddonModWorkshopSubmissionComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    FormsModule,
    IonContent,
    IonHeader,
    IonList,
    IonTitle,
    IonToggle,
    IonToolbar,
  ],
  templateUrl: 'submission.html',
  styleUrl: '../../workshop.scss',
})
export class AddonModWorkshopSubmissionPage implements OnInit {
  @ViewChild(AddonModWorkshopAssessmentStrategyComponent) assessmentForm?: AddonModWorkshopAssessmentStrategyComponent;

  private readonly params = inject(CoreNavParams<'AddonModWorkshopSubmissionPage'>).data;
  readonly module = this.params.module;
  readonly courseId = this.params.courseId;
  readonly assessmentId = this.params.assessmentId;
  /** Below it there may be another page of this kind. */
  protected readonly gradeId = `addon-mod_workshop-grade-over-${++lastId}`;

  workshop?: AddonModWorkshopRecord;
  access: AddonModWorkshopAccessRecord = {};
  submission?: AddonModWorkshopSubmissionRecord;
  /** The one for which the submission was opened. */
  assessment?: AddonModWorkshopAssessmentRecord;
  ownAssessment?: AddonModWorkshopAssessmentRecord;
  reviewedby: AddonModWorkshopAssessmentRecord[] = [];
  reviewerof: AddonModWorkshopAssessmentRecord[] = [];
  canEdit = false;
  canDelete = false;
  canAddFeedback = false;
  canPublish = false;
  gradeOptions: AddonModWorkshopOption[] = [];
  /** What the site has refused, once it takes nothing of that kind any more: its writer still has it. */
  protected refused: AddonModWorkshopItem[] = [];

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly helper = inject(AddonModWorkshopHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly offline = inject(AddonModWorkshopOfflineProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite();
  private readonly translate = inject(CoreTranslateProvider);
  private readonly workshops = inject(AddonModWorkshopProvider);
  /** What waits of the user's own submission. */
  private unsent?: AddonModWorkshopItem<AddonModWorkshopSubmissionWork>;

  readonly evaluation = new CoreForm<AddonModWorkshopSubmissionEvaluationWork>({
    offline: this.offline,
    saved: () => this.leaveUnless(!!this.assessmentForm?.hasChanged),
    describe: (path, theirs) =>
      path === 'gradeover' ? this.gradeOptions.find(({ value }) => value === theirs)?.label : undefined,
  });

  readonly content: CoreLoader<Content, unknown, Answer> = new CoreLoader<Content, unknown, Answer>({
    fetch: async ({ siteId, preSets }) => {
      const place = await this.workshops.getWorkshop(this.module.id, siteId, preSets);
      // By now the site may have it.
      const submissionId = this.params.submissionId ?? place.submission?.id;
      const [info, assessment] = await Promise.all([
        submissionId ? this.workshops.getSubmission(submissionId, siteId, preSets, place) : undefined,
        this.assessmentId ? this.workshops.getAssessment(this.assessmentId, siteId, preSets) : undefined,
      ]);

      return { place, info, assessment };
    },
    addOwnWork: async (answer, { getItems }) => {
      const items = await getItems(this.offline, answer.place.workshop.id);
      const submissionId = answer.info?.submission.id;
      const evaluation = items.find(
        ({ work, isTaken }) => isTaken && work.kind === 'submissionevaluation' && work.submissionid === submissionId,
      );

      return { ...answer, info: evaluation?.answer ?? answer.info, items };
    },
    invalidate: async (siteId) => {
      const { params } = this;
      await Promise.all([
        this.workshops.invalidateWorkshopData(this.module.id, siteId),
        params.submissionId && this.workshops.invalidateSubmissionData(params.submissionId, siteId),
        params.assessmentId && this.workshops.invalidateAssessmentData(params.assessmentId, siteId),
      ]);
      this.events.trigger(AddonModWorkshopProvider.ASSESSMENT_INVALIDATED, {}, siteId);
    },
    changesAt: ({ place: { workshop } }) => [workshop.submissionend, workshop.assessmentend],
    onShown: (content) => this.show(content),
    hasUnsaved: () => this.evaluation.isInUse || !!this.assessmentForm?.form.isInUse,
    errorMessage: 'addon.mod_workshop.errorsubmission',
  });

  get isAssessing(): boolean {
    const { assessmentId, access, workshop } = this;

    return !!assessmentId && !!access.assessingallowed && !this.site?.hasEnded(workshop?.assessmentend);
  }

  ngOnInit(): void {
    void this.content.load();
  }

  protected async assessmentSaved(): Promise<void> {
    await this.leaveUnless(this.canAddFeedback && this.evaluation.isChanged);
  }

  async editSubmission(): Promise<void> {
    const { module, courseId } = this;
    const submissionId = this.submission?.id;
    await this.nav.push('AddonModWorkshopEditSubmissionPage', { module, courseId, submissionId });
  }

  async deleteSubmission(): Promise<void> {
    const { unsent, workshop } = this;
    const { id, title } = this.submission!;
    try {
      await this.domUtils.showConfirm(
        this.translate.instant('addon.mod_workshop.submissiondeleteconfirm'),
        undefined,
        this.translate.instant('core.delete'),
      );
      if (!id) {
        await this.offline.remove(unsent!);
        await this.nav.remove(this);

        return;
      }
      const place = { workshopid: workshop!.id, cmid: workshop!.coursemodule };
      const answer = await this.offline.save(
        {
          ...(unsent?.work ?? { ...place, kind: 'submission', submissionid: id, title, hasfiles: false }),
          deleted: true,
          waschanged: !!unsent,
        },
        { files: unsent?.files },
        this.content.siteId,
      );
      if (answer) {
        await this.nav.remove(this);
      }
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }

  async undoDeleteSubmission(): Promise<void> {
    const { work, files } = this.unsent!;
    const restored = { ...work, deleted: undefined, waschanged: undefined };
    try {
      // Once the site has deleted it, it is asked to have it back.
      if (work.waschanged || !(await this.offline.remove(this.unsent!))) {
        await this.offline.save(restored, { files }, this.content.siteId);
      }
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }

  private show({ place, info, assessment, items }: Content): void {
    const { workshop, access } = place;
    const isOwn = !info || info.submission.id === place.submission?.id;
    const submission = info ? info.submission : place.submission;
    this.unsent = isOwn ? items.filter(isSubmission).find(isWaiting) : undefined;
    this.submission = isOwn ? this.helper.getOwnSubmission({ workshop, submission }, items, this.site) : submission;
    this.workshop = workshop;
    this.access = access;
    this.assessment = assessment;
    // What the site has said of the submission itself may be from before the end.
    const mayWrite = !isOwn || this.helper.canWrite(place);
    this.canEdit = mayWrite && info?.canedit !== false;
    this.canDelete = info
      ? mayWrite && info.candelete
      : !submission || !!this.unsent || !!access.modifyingsubmissionallowed;
    this.canAddFeedback = !!info?.canevaluate || this.evaluation.lockOrEnd();
    this.canPublish = !!info?.canpublish;
    this.gradeOptions = this.helper.getGradeOptions(workshop.grade);

    const userId = this.site?.getUserId();
    const received = this.helper
      .addUnsent(submission?.reviewedby ?? [], items)
      .map((other) => ({ ...other, ownAssessment: other.userid === userId }));
    this.ownAssessment = received.find(({ ownAssessment }) => ownAssessment);
    this.reviewedby = received.filter(({ ownAssessment }) => !ownAssessment);
    this.reviewerof = this.helper.addUnsent(submission?.reviewerof ?? [], items);

    this.refused = items.filter(
      ({ isRefused, work }) =>
        isRefused &&
        ((work.kind === 'submissionevaluation' && work.submissionid === submission?.id && !this.canAddFeedback) ||
          (work.kind === 'assessment' && work.assessmentid === this.assessmentId && !this.isAssessing)),
    );

    if (info?.canevaluate) {
      const { id, title, published, submissiongradeover, feedbackauthor = '' } = info.submission;
      void this.evaluation.begin({
        value: {
          kind: 'submissionevaluation',
          workshopid: workshop.id,
          cmid: workshop.coursemodule,
          submissionid: id!,
          title,
          published: this.canPublish ? !!published : undefined,
          gradeover: this.helper.showGrade(submissiongradeover) ? Number(submissiongradeover) : -1,
          feedbackauthor,
        },
        askedAt: this.content.askedAt,
      });
    }
  }

  /** Two forms may stand here: saving one must not take the other away. */
  private async leaveUnless(hasMore: boolean): Promise<void> {
    if (!hasMore) {
      await this.nav.remove(this);
    }
  }
}
