import { Component, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonModAssignSubmissionComponent } from '../../components/submission/submission';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModAssignSubmissionReviewPage: {
      moduleId: number;
      courseId: number;
      /** Whose submission it is. */
      submitId: number;
      /** Stands for a user whom the viewer may not know. */
      blindId?: number;
      showGrade?: boolean;
    };
  }
}

/** Shows one submission to who grades it. */
@Component({
  selector: 'page-addon-mod-assign-submission-review',
  imports: [
    AddonModAssignSubmissionComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'submission-review.html',
  styles: `
    .core-button {
      min-height: 44px;
      margin-inline: var(--space-2);
      padding-block: var(--space-2);
    }
  `,
})
export class AddonModAssignSubmissionReviewPage implements OnInit, OnDestroy {
  @ViewChild(AddonModAssignSubmissionComponent, { static: true })
  submissionComponent!: AddonModAssignSubmissionComponent;

  private readonly params = inject(CoreNavParams<'AddonModAssignSubmissionReviewPage'>).data;
  readonly moduleId = this.params.moduleId;
  readonly courseId = this.params.courseId;
  readonly submitId = this.params.submitId;
  readonly blindId = this.params.blindId;
  readonly showGrade = !!this.params.showGrade;

  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly nav = inject(CoreNavController);
  private subscription?: { unsubscribe(): void };

  ngOnInit(): void {
    this.subscription = this.submissionComponent.grading.saveRequested.subscribe(() => void this.submitGrade());
  }

  ngOnDestroy(): void {
    this.subscription?.unsubscribe();
  }

  ionViewDidEnter(): void {
    this.submissionComponent.pageEntered();
  }

  ionViewDidLeave(): void {
    this.submissionComponent.pageLeft();
  }

  /** Beside the list the submission stays open, and the grader takes the next one there. */
  async submitGrade(): Promise<void> {
    try {
      if ((await this.submissionComponent.submitGrade()) && !this.app.isWide()) {
        await this.nav.remove(this);
      }
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.error', true);
    }
  }
}
