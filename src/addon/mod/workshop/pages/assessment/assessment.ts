import { Component, type OnInit, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonModWorkshopAssessmentStrategyComponent } from '../../components/assessment-strategy/assessment-strategy';
import { AddonModWorkshopFeedbackComponent } from '../../components/feedback/feedback';
import { AddonModWorkshopHelperProvider, type AddonModWorkshopOption } from '../../providers/helper';
import {
  type AddonModWorkshopAssessmentEvaluationWork,
  type AddonModWorkshopItem,
  AddonModWorkshopOfflineProvider,
} from '../../providers/offline';
import { AddonModWorkshopSyncProvider } from '../../providers/sync';
import { AddonModWorkshopProvider } from '../../providers/workshop';
import type {
  AddonModWorkshopAccessRecord,
  AddonModWorkshopWholeAssessment,
  AddonModWorkshopPlace,
  AddonModWorkshopRecord,
} from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModWorkshopAssessmentPage: { module: CoreCourseModuleRecord; courseId: number; assessmentId: number };
  }
}

interface Content {
  place: AddonModWorkshopPlace;
  assessment: AddonModWorkshopWholeAssessment;
  items: AddonModWorkshopItem[];
}

/** One assessment. Teachers say here what they think of it. */
@Component({
  selector: 'page-addon-mod-workshop-assessment-page',
  imports: [
    AddonModWorkshopAssessmentStrategyComponent,
    AddonModWorkshopFeedbackComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    FormsModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'assessment.html',
  styleUrl: '../../workshop.scss',
})
export class AddonModWorkshopAssessmentPage implements OnInit {
  private readonly params = inject(CoreNavParams<'AddonModWorkshopAssessmentPage'>).data;
  readonly module = this.params.module;
  readonly courseId = this.params.courseId;
  readonly assessmentId = this.params.assessmentId;

  workshop?: AddonModWorkshopRecord;
  access: AddonModWorkshopAccessRecord = {};
  assessment?: AddonModWorkshopWholeAssessment;
  /** The user may say something to it, or change what it counts. */
  evaluating = false;
  evaluationGrades: AddonModWorkshopOption[] = [];
  /** What the site has refused, once it takes none any more. */
  protected refused?: AddonModWorkshopItem;

  private readonly events = inject(CoreEventsProvider);
  private readonly helper = inject(AddonModWorkshopHelperProvider);
  private readonly workshops = inject(AddonModWorkshopProvider);
  readonly weights = this.helper.weights;
  protected readonly showGrade = this.helper.showGrade;

  private readonly offline = inject(AddonModWorkshopOfflineProvider);

  readonly form = new CoreForm<AddonModWorkshopAssessmentEvaluationWork>({
    offline: this.offline,
    asksBeforeLeaving: true,
    describe: (path, theirs) =>
      path === 'gradinggradeover' ? this.evaluationGrades.find(({ value }) => value === theirs)?.label : undefined,
  });

  readonly content = new CoreLoader<Content>({
    fetch: async ({ siteId, preSets }) => {
      const [place, assessment] = await Promise.all([
        // How old the assessment is doesn't depend on it.
        this.workshops.getWorkshop(this.module.id, siteId, { ...preSets, onStored: undefined }),
        this.workshops.getAssessment(this.assessmentId, siteId, preSets),
      ]);

      return { place, assessment, items: await this.offline.getItems(place.workshop.id, siteId) };
    },
    invalidate: async (siteId) => {
      await Promise.all([
        this.workshops.invalidateWorkshopData(this.module.id, siteId),
        this.workshops.invalidateAssessmentData(this.assessmentId, siteId),
      ]);
      this.events.trigger(AddonModWorkshopProvider.ASSESSMENT_INVALIDATED, {}, siteId);
    },
    onShown: (content) => this.show(content),
    reloadOn: [AddonModWorkshopSyncProvider.AUTO_SYNCED, AddonModWorkshopProvider.ASSESSMENT_SAVED],
    hasUnsaved: () => this.form.isInUse,
    errorMessage: 'addon.mod_workshop.errorassessment',
  });

  get hasWeight(): boolean {
    const weight = Number(this.assessment?.weight);

    return !!weight && weight !== 1;
  }

  ngOnInit(): void {
    void this.content.load();
  }

  private show({ place: { workshop, access }, assessment, items }: Content): void {
    this.workshop = workshop;
    this.access = access;
    this.assessment = assessment;
    const { PHASE_ASSESSMENT, PHASE_CLOSED } = AddonModWorkshopProvider;
    const canEvaluate =
      (!!access.canallocate || !!access.canoverridegrades) &&
      workshop.phase >= PHASE_ASSESSMENT &&
      workshop.phase < PHASE_CLOSED;
    this.evaluating = canEvaluate || this.form.lockOrEnd();
    this.refused = this.evaluating
      ? undefined
      : items.find(
          ({ isRefused, work }) =>
            isRefused && work.kind === 'assessmentevaluation' && work.assessmentid === this.assessmentId,
        );
    this.evaluationGrades = this.helper.getGradeOptions(workshop.gradinggrade);
    if (canEvaluate) {
      // What the form doesn't offer this user isn't named, and stays as a colleague has left it.
      void this.form.begin({
        value: {
          kind: 'assessmentevaluation',
          workshopid: workshop.id,
          cmid: workshop.coursemodule,
          title: assessment.submission?.title ?? '',
          assessmentid: this.assessmentId,
          weight: access.canallocate ? Number(assessment.weight ?? 1) : undefined,
          ...(access.canoverridegrades && {
            gradinggradeover: this.showGrade(assessment.gradinggradeover) ? Number(assessment.gradinggradeover) : -1,
            feedbackreviewer: assessment.feedbackreviewer ?? '',
          }),
        },
        askedAt: this.content.askedAt,
      });
    }
  }
}
