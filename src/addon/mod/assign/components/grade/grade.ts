import { NgTemplateOutlet } from '@angular/common';
import { Component, type DoCheck, Input, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonSelect } from '@ionic/angular/ion-select';
import { IonSelectOption } from '@ionic/angular/ion-select-option';
import { IonToggle } from '@ionic/angular/ion-toggle';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreTranslateProvider } from '@providers/translate';

import { writeGrade } from '../../classes/grade-numbers';
import { AddonModAssignProvider } from '../../providers/assign';
import { AddonModAssignFeedbackPluginComponent } from '../feedback-plugin/feedback-plugin';
import { AddonModAssignGrading } from '../submission/grading';
import type { AddonModAssignSubmissionComponent } from '../submission/submission';

/** Grade and feedback of a submission: to be read by its owner, and entered by those who grade. */
@Component({
  selector: 'addon-mod-assign-grade',
  imports: [
    AddonModAssignFeedbackPluginComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    FormsModule,
    IonItem,
    IonLabel,
    IonList,
    IonSelect,
    IonSelectOption,
    IonToggle,
    NgTemplateOutlet,
  ],
  templateUrl: 'grade.html',
  styleUrl: 'grade.scss',
})
export class AddonModAssignGradeComponent implements DoCheck {
  @Input({ required: true }) of!: AddonModAssignSubmissionComponent;

  protected readonly form = inject(AddonModAssignGrading);
  protected readonly attemptReopenMethodNone = AddonModAssignProvider.ATTEMPT_REOPEN_METHOD_NONE;
  /** On a phone the keyboard would cover the submission. */
  protected readonly startsWithGrade = inject(CoreAppProvider).isWide();
  private readonly translate = inject(CoreTranslateProvider);

  ngDoCheck(): void {
    this.form.follow();
  }

  protected get gradebookGrade(): string {
    const { gradebookGrade, scale } = this.form.grade;

    return gradebookGrade === null
      ? '-'
      : scale
        ? (scale[gradebookGrade]?.label ?? '-')
        : writeGrade(gradebookGrade, this.translate.locale);
  }

  protected get reopenMethod(): string {
    return this.form.assign?.attemptreopenmethod ?? AddonModAssignProvider.ATTEMPT_REOPEN_METHOD_NONE;
  }

  /** What is typed takes the place of the grade, and isn't added to its digits. */
  protected selectAll({ target }: Event): void {
    (target as HTMLInputElement).select();
  }
}
