import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonModFeedbackProvider } from '../../providers/feedback';
import type { AddonModFeedbackAttemptRecord, AddonModFeedbackContent, AddonModFeedbackItemRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModFeedbackAttemptPage: {
      feedbackId: number;
      courseId: number;
      moduleId: number;
      attempt: AddonModFeedbackAttemptRecord;
    };
  }
}

/** One response, answer by answer. */
@Component({
  selector: 'page-addon-mod-feedback-attempt',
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
  templateUrl: 'attempt.html',
  styleUrl: 'attempt.scss',
})
export class AddonModFeedbackAttemptPage implements OnInit {
  private readonly params = inject(CoreNavParams<'AddonModFeedbackAttemptPage'>).data;
  readonly attempt: AddonModFeedbackAttemptRecord = this.params.attempt;
  readonly courseId = this.params.courseId;
  readonly componentId = this.params.moduleId;
  readonly component = AddonModFeedbackProvider.COMPONENT;

  private readonly feedbacks = inject(AddonModFeedbackProvider);

  readonly content = new CoreLoader<AddonModFeedbackContent>({
    fetch: ({ siteId, preSets }) => this.feedbacks.getFeedback(this.componentId, siteId, preSets),
    errorMessage: 'core.course.errorgetmodule',
  });

  ngOnInit(): void {
    void this.content.load();
  }

  protected answerTo({ id }: AddonModFeedbackItemRecord): string {
    return this.attempt.responses.find((response) => Number(response.id) === id)?.printval ?? '';
  }
}
