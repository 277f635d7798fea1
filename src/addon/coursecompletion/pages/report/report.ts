/*
 * Wraps the completion report in a page with a title bar, for places that navigate to it instead
 * of embedding it. It holds no state of its own: the navigation parameters go straight into the
 * inputs of the component.
 */
import { Component, inject } from '@angular/core';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonCourseCompletionReportComponent } from '../../components/report/report';

declare module '@classes/pages' {
  interface CorePageParams {
    /**
     * Adds the page to the app's map of page parameters, so its name and parameters are
     * type-checked where it is opened. Without userId the report is that of the current user.
     */
    AddonCourseCompletionReportPage: { courseId: number; userId?: number };
  }
}

@Component({
  selector: 'page-addon-course-completion-report',
  imports: [
    AddonCourseCompletionReportComponent,
    CoreDirectivesModule,
    CorePipesModule,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>{{ 'addon.coursecompletion.coursecompletion' | translate }}</ion-title>
      </ion-toolbar>
    </ion-header>
    <addon-course-completion-report class="core-avoid-header" [courseId]="params.courseId" [userId]="params.userId" />`,
})
export class AddonCourseCompletionReportPage {
  readonly params = inject(CoreNavParams<'AddonCourseCompletionReportPage'>).data;
}
