/*
 * Shows a single grade of one user. The site is not asked for the grade alone: the helper loads
 * the whole table of the course and picks the row with the wanted id. The page's parameters
 * therefore name the course and user of the table as well as the grade in it, and loading starts
 * when the page is initialised.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseModuleIconComponent } from '@core/course/components/module-icon/module-icon';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';

import { CoreGradesProvider } from '../../providers/grades';
import { CoreGradesHelperProvider, type CoreGradesItemRecord, hasMarkup } from '../../providers/helper';
import type { CoreGradesValueName } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreGradesGradePage: { courseId: number; gradeId: number; userId?: number };
  }
}

/** One grade of a user, with all that the site says about it. */
@Component({
  selector: 'page-core-grades-grade',
  imports: [
    CoreComponentsModule,
    CoreCourseModuleIconComponent,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
    NgTemplateOutlet,
  ],
  templateUrl: 'grade.html',
})
export class CoreGradesGradePage implements OnInit {
  private readonly params = inject(CoreNavParams<'CoreGradesGradePage'>);
  readonly courseId = Number(this.params.get('courseId'));
  /**
   * May stay a string or a number, since the helper compares ids as strings.
   */
  readonly gradeId = this.params.get('gradeId');
  readonly userId = Number(this.params.get('userId')) || inject(CoreSitesProvider).getCurrentSiteUserId();

  private readonly grades = inject(CoreGradesProvider);
  private readonly helper = inject(CoreGradesHelperProvider);

  /**
   * A template reaches only members of its component, so the imported function is made one.
   */
  protected readonly hasMarkup = hasMarkup;
  /**
   * Feedback and the contribution to the course total are left out of this list. A value whose
   * column the site does not give is missing from the grade, while an empty cell arrives as an
   * empty string.
   */
  protected readonly valuesBeforeFeedback: CoreGradesValueName[] = [
    'weight',
    'grade',
    'range',
    'percentage',
    'lettergrade',
    'rank',
    'average',
  ];

  /** Nothing when the user has no such grade. */
  readonly grade = new CoreLoader<CoreGradesItemRecord | undefined>({
    fetch: ({ siteId, preSets }) =>
      this.helper.loadGradeItem(this.courseId, this.gradeId, this.userId, siteId, preSets),
    // The table is stored by course and user, so both must match those of the fetch; the id of the
    // grade plays no part.
    invalidate: (siteId) => this.grades.invalidateCourseGradesTable(this.courseId, this.userId, siteId),
    isEmpty: (grade) => !grade,
    errorMessage: 'core.grades.errorloadgrades',
  });

  ngOnInit(): void {
    void this.grade.load();
  }
}
