/*
 * Shows a user's grades in one course inside a split view, below a header with a back button. The
 * page reads its parameters once, while it is constructed, and hands them to the grades component
 * as inputs. The parameter type merged into the shared page list requires a course, while the user
 * and the grade may be left out.
 */
import { Component, inject } from '@angular/core';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';

import { CoreGradesCourseComponent } from '../../components/course/course';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreGradesCourseSplitPage: { courseId: number; userId?: number; gradeId?: number };
  }
}

/** The grades of a user in a course, with the opened one beside them. */
@Component({
  selector: 'page-core-grades-course-split',
  imports: [
    CoreDirectivesModule,
    CoreGradesCourseComponent,
    CorePipesModule,
    CoreSplitViewComponent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>{{ 'core.grades.grades' | translate }}</ion-title>
      </ion-toolbar>
    </ion-header>
    <core-split-view>
      <core-grades-course [courseId]="courseId" [userId]="userId" [gradeId]="gradeId" />
    </core-split-view>`,
})
export class CoreGradesCourseSplitPage {
  private readonly params = inject(CoreNavParams<'CoreGradesCourseSplitPage'>);
  readonly courseId = Number(this.params.get('courseId'));
  /**
   * A missing id becomes NaN, which is falsy like 0, so the current user of the site takes its
   * place.
   */
  readonly userId = Number(this.params.get('userId')) || inject(CoreSitesProvider).getCurrentSiteUserId();
  /**
   * Unlike the two ids above, it is handed on unconverted.
   */
  readonly gradeId = this.params.get('gradeId');
}
