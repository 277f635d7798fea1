import { Component, Input, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import { type Flag, flag } from '@classes/flag';
import { CoreComponentsModule } from '.@components/components.module';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavController } from '@providers/nav/nav-controller';

import { AddonModWorkshopHelperProvider } from '../../providers/helper';
import type {
  AddonModWorkshopAccessRecord,
  AddonModWorkshopAssessmentRecord,
  AddonModWorkshopPerson,
  AddonModWorkshopRecord,
  AddonModWorkshopSubmissionRecord,
} from '../../server';

/** An assessment as a row that leads to it or, for the user's own, to where it is written. */
@Component({
  selector: 'addon-mod-workshop-assessment',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, CoreUserComponentsModule, IonItem, IonLabel],
  templateUrl: 'assessment.html',
  styleUrl: '../../workshop.scss',
})
export class AddonModWorkshopAssessmentComponent {
  @Input({ required: true }) assessment!: AddonModWorkshopAssessmentRecord;
  @Input({ transform: flag }) summary: Flag = false;
  @Input({ required: true }) courseId!: number;
  /** What is assessed. Without it the row says whose work that is, in place of who has assessed it. */
  @Input() submission?: AddonModWorkshopSubmissionRecord;
  @Input({ required: true }) module!: CoreCourseModuleRecord;
  @Input({ required: true }) workshop!: AddonModWorkshopRecord;
  @Input({ required: true }) access!: AddonModWorkshopAccessRecord;

  protected readonly helper = inject(AddonModWorkshopHelperProvider);
  protected readonly showGrade = this.helper.showGrade;
  private readonly nav = inject(CoreNavController);

  /** Whom the row stands for. */
  protected get profile(): AddonModWorkshopPerson | undefined {
    return this.submission ? this.assessment : this.assessment.submission;
  }

  /** Then only the row's button leads somewhere: one tap opens one page. */
  protected get canSelfAssess(): boolean {
    return !!this.assessment.ownAssessment && !!this.access.assessingallowed;
  }

  protected get canViewAssessment(): boolean {
    return !this.canSelfAssess;
  }

  protected get hasWeight(): boolean {
    return !!Number(this.assessment.weight) && Number(this.assessment.weight) !== 1;
  }

  async gotoAssessment(): Promise<void> {
    if (this.canViewAssessment) {
      const { module, courseId, assessment } = this;
      const assessmentId = this.helper.getAssessmentId(assessment);
      await this.nav.push('AddonModWorkshopAssessmentPage', { module, courseId, assessmentId });
    }
  }

  async gotoOwnAssessment(): Promise<void> {
    const { module, courseId, assessment, submission } = this;
    await this.nav.push('AddonModWorkshopSubmissionPage', {
      module,
      courseId,
      submissionId: (submission ?? assessment.submission)!.id!,
      assessmentId: this.helper.getAssessmentId(assessment),
    });
  }
}
