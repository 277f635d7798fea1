/*
 * Gives the competencies of a course a page of their own, with a title and a way back. The ids go
 * straight from the page params to the course component, which does the loading and opening.
 */
import { Component, inject } from '@angular/core';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonCompetencyCourseComponent } from '../../components/course/course';

declare module '@classes/pages' {
  interface CorePageParams {
    /**
     * A userId that is left out reaches the component as undefined, which stands for the current
     * user there.
     */
    AddonCompetencyCourseCompetenciesPage: { courseId: number; userId?: number };
  }
}

/**
 * Has no ion-content in its template, as the component brings in its own.
 */
@Component({
  selector: 'page-addon-competency-coursecompetencies',
  imports: [AddonCompetencyCourseComponent, CoreDirectivesModule, CorePipesModule, IonHeader, IonTitle, IonToolbar],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>{{ 'addon.competency.coursecompetencies' | translate }}</ion-title>
      </ion-toolbar>
    </ion-header>
    <addon-competency-course class="core-avoid-header" [courseId]="params.courseId" [userId]="params.userId" />`,
})
export class AddonCompetencyCourseCompetenciesPage {
  /**
   * Read by the template, so it can't be private.
   */
  readonly params = inject(CoreNavParams<'AddonCompetencyCourseCompetenciesPage'>).data;
}
