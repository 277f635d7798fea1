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
import { AddonModWorkshopProvider } from '../../providers/workshop';
import type {
  AddonModWorkshopAccessRecord,
  AddonModWorkshopAssessmentRecord,
  AddonModWorkshopRecord,
  AddonModWorkshopSubmissionRecord,
} from '../../server';

/** A submission: whole, or as a row that leads to it. */
@Component({
  selector: 'addon-mod-workshop-submission',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, CoreUserComponentsModule, IonItem, IonLabel],
  templateUrl: 'submission.html',
  styleUrl: '../../workshop.scss',
})
export class AddonModWorkshopSubmissionComponent {
  @Input({ required: true }) submission!: AddonModWorkshopSubmissionRecord;
  /** The user is to assess the submission: opens it for that, and says how far that is. */
  @Input() assessment?: AddonModWorkshopAssessmentRecord;
  @Input({ required: true }) courseId!: number;
  @Input({ required: true }) module!: CoreCourseModuleRecord;
  @Input({ required: true }) workshop!: AddonModWorkshopRecord;
  @Input({ required: true }) access!: AddonModWorkshopAccessRecord;
  /** A row of a list. */
  @Input({ transform: flag }) summary: Flag = false;
  /** Only the beginning of the text, with what a teacher has said to it and the way to the rest. */
  @Input({ transform: flag }) viewDetails: Flag = false;

  readonly component = AddonModWorkshopProvider.COMPONENT;
  protected readonly helper = inject(AddonModWorkshopHelperProvider);
  protected readonly showGrade = this.helper.showGrade;
  private readonly nav = inject(CoreNavController);

  async gotoSubmission(): Promise<void> {
    const { submission, assessment, module, courseId } = this;
    // Only the user's own, which is on its way, has no id.
    if (submission.id || submission.offline) {
      await this.nav.push('AddonModWorkshopSubmissionPage', {
        module,
        courseId,
        submissionId: submission.id,
        assessmentId: assessment && this.helper.getAssessmentId(assessment),
      });
    }
  }
}
