/*
 * Lists the current user's courses with their total grades and opens the grades of a chosen one in
 * the split view. The loader starts when the page is initialised, gets its records from the helper
 * and drops the stored answer through the grades provider. Choosing a course records its id and
 * then pushes the course page.
 */
import { Component, type OnInit, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';

import { CoreGradesProvider } from '../../providers/grades';
import { type CoreGradesCourseRecord, CoreGradesHelperProvider } from '../../providers/helper';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreGradesCoursesPage: {};
  }
}

/** The user's courses, each with the grade for all of it. */
@Component({
  selector: 'page-core-grades-courses',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'courses.html',
})
export class CoreGradesCoursesPage implements OnInit {
  /**
   * Angular sets this once the view exists, so gotoCourseGrades cannot be called from the
   * constructor or ngOnInit.
   */
  @ViewChild(CoreSplitViewComponent) private splitView!: CoreSplitViewComponent;

  private readonly gradesProvider = inject(CoreGradesProvider);
  private readonly helper = inject(CoreGradesHelperProvider);

  readonly grades = new CoreLoader<CoreGradesCourseRecord[]>({
    fetch: ({ siteId, preSets }) => this.helper.loadCoursesGradeEntries(siteId, preSets),
    // Has to drop the same server function that the fetch above ends up reading; otherwise a
    // refresh would go on finding the old answer.
    invalidate: (siteId) => this.gradesProvider.invalidateCoursesGradesData(siteId),
    isEmpty: (grades) => !grades.length,
    reloadOnReturn: true,
    errorMessage: 'core.grades.errorloadgrades',
  });

  /** The course that was opened last. */
  courseId?: number;

  ngOnInit(): void {
    void this.grades.load();
  }

  protected readonly idOf = ({ courseid }: CoreGradesCourseRecord): number => courseid;

  gotoCourseGrades(courseId: number): void {
    this.courseId = courseId;
    // No user is passed, so the course page falls back to the current one.
    void this.splitView.push('CoreGradesCoursePage', { courseId });
  }
}
