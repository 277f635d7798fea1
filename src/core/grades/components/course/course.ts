/*
 * Shows the table of a user's grades in a course and opens single grades from it. `table` fetches
 * through the helper but invalidates through the grades provider, and both must name the same
 * course and user. It can stand in the master pane of a split view, in an ordinary page or where
 * there is no nav at all, and `gotoGrade` picks the way to open a grade accordingly.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, Input, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreCourseModuleIconComponent } from '@core/course/components/module-icon/module-icon';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreSitesProvider } from '@providers/sites';

import { CoreGradesProvider } from '../../providers/grades';
import {
  CoreGradesHelperProvider,
  type CoreGradesRowRecord,
  type CoreGradesTableRecord,
  hasMarkup,
  isGrade,
} from '../../providers/helper';

/** The grades of a user in a course, each of which opens on a page of its own. */
@Component({
  selector: 'core-grades-course',
  imports: [
    CoreComponentsModule,
    CoreCourseModuleIconComponent,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonContent,
    NgTemplateOutlet,
  ],
  templateUrl: 'course.html',
  styleUrl: 'course.scss',
})
export class CoreGradesCourseComponent implements OnInit {
  @Input({ required: true }) courseId!: number;
  /** The current user when there is none. */
  @Input() userId?: number;
  /** The grade that is open, or was opened last. */
  @Input() gradeId?: number | string;

  private readonly grades = inject(CoreGradesProvider);
  private readonly helper = inject(CoreGradesHelperProvider);
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly ownId = inject(CoreSitesProvider).getCurrentSiteUserId();
  private readonly splitView = inject(CoreSplitViewComponent, { optional: true });

  protected readonly hasMarkup = hasMarkup;

  /**
   * The callbacks read the inputs when they run, not when the loader is made; at that moment
   * Angular has not set them yet.
   */
  readonly table = new CoreLoader<CoreGradesTableRecord>({
    fetch: ({ siteId, preSets }) => this.helper.loadCourseGradesTable(this.courseId, this.shownUserId, siteId, preSets),
    invalidate: (siteId) => this.grades.invalidateCourseGradesTable(this.courseId, this.shownUserId, siteId),
    // A table with a single column also counts as empty, even if it has rows.
    isEmpty: ({ columns, rows }) => columns.length < 2 || !rows.length,
    reloadOnReturn: true,
    errorMessage: 'core.grades.errorloadgrades',
  });

  /**
   * A missing, zero or non-numeric `userId` gives the current user, while a numeric string such as
   * `'12'` becomes 12.
   */
  protected get shownUserId(): number {
    return Number(this.userId) || this.ownId;
  }

  ngOnInit(): void {
    void this.table.load();
  }

  gotoGrade(gradeId: number): void {
    // Set before the navigation, so that `isSelected` marks the row whichever way the grade opens.
    this.gradeId = gradeId;
    const params = { courseId: this.courseId, userId: this.shownUserId, gradeId };
    // True only when this component itself stands in the master pane; the grade then opens through
    // the split view. Being somewhere inside a split view is not enough.
    if (this.splitView && this.splitView.getMasterNav() === this.nav) {
      void this.splitView.push('CoreGradesGradePage', params);
    } else {
      // Also beside a list of courses: from a grade, the way back leads to the others of the course.
      void this.nav?.push('CoreGradesGradePage', params);
    }
  }

  protected isSelected(row: CoreGradesRowRecord): boolean {
    return isGrade(row, this.gradeId);
  }
}
