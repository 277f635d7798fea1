/*
 * Shows a user's grades in one course below a header with a back button, without a split view of
 * its own. Course and user are read from the page's parameters during construction and passed to
 * the grades component, which gets no grade to open.
 */
import { Component, inject } from '@angular/core';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';

import { CoreGradesCourseComponent } from '../../components/course/course';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreGradesCoursePage: { courseId: number; userId?: number };
  }
}

/** The grades of a user in a course, beside a list of courses or alone. */
@Component({
  selector: 'page-core-grades-course',
  imports: [CoreDirectivesModule, CoreGradesCourseComponent, CorePipesModule, IonHeader, IonTitle, IonToolbar],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>{{ 'core.grades.grades' | translate }}</ion-title>
      </ion-toolbar>
    </ion-header>
    <core-grades-course [courseId]="courseId" [userId]="userId" />`,
})
export class CoreGradesCoursePage {
  /**
   * Has to stay above the other fields: they read it while they are initialised, and that happens
   * in the order of writing.
   */
  private readonly params = inject(CoreNavParams<'CoreGradesCoursePage'>);
  readonly courseId = Number(this.params.get('courseId'));
  readonly userId = Number(this.params.get('userId')) || inject(CoreSitesProvider).getCurrentSiteUserId();
}
