/*
 * Loads the competencies of one course for one user and opens them from there. A loader holds the
 * answer and its state, and the getters read from it, so they have something to give only after a
 * load has succeeded. The summary of another user is fetched beside it and may arrive earlier or
 * later. A rated competency opens through the helper, its plain summary by a push onto the
 * surrounding navigation.
 */
import { Component, Input, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import type { CoreUserSummaryRecord } from '@core/user/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';

import { AddonCompetencyProvider } from '../../providers/competency';
import { AddonCompetencyHelperProvider } from '../../providers/helper';
import type { AddonCompetencyCourseCompetenciesRecord, AddonCompetencyCourseCompetencyRecord } from '../../server';
import { AddonCompetencyActivitiesComponent } from '../activities/activities';
import { AddonCompetencyNameComponent } from '../name/name';
import { AddonCompetencyPathComponent } from '../path/path';
import { AddonCompetencyRatingComponent } from '../rating/rating';

/** What is learned in a course, and how far a user has come with it. */
@Component({
  selector: 'addon-competency-course',
  imports: [
    AddonCompetencyActivitiesComponent,
    AddonCompetencyNameComponent,
    AddonCompetencyPathComponent,
    AddonCompetencyRatingComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonContent,
    IonItem,
    IonLabel,
  ],
  templateUrl: 'course.html',
  styleUrl: 'course.scss',
})
export class AddonCompetencyCourseComponent implements OnInit {
  /**
   * The loader's callbacks read this when they run, which is why the loader can be built in a
   * field before Angular has set the inputs.
   */
  @Input({ required: true }) courseId!: number;
  /** The current user when there is none. */
  @Input() userId?: number;

  private readonly helper = inject(AddonCompetencyHelperProvider);
  /**
   * Gives null instead of throwing where no controller is provided, so both opening methods have
   * to cope without one.
   */
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly provider = inject(AddonCompetencyProvider);

  readonly content = new CoreLoader<AddonCompetencyCourseCompetenciesRecord>({
    // Names the same course and user as the invalidation below. Change one without the other and a
    // refresh invalidates something else than what is fetched.
    fetch: ({ siteId, preSets }) => this.provider.getCourseCompetencies(this.courseId, this.userId, siteId, preSets),
    invalidate: (siteId) => this.provider.invalidateCourseCompetencies(this.courseId, this.userId, siteId),
    // Goes by the count in the statistics and not by the length of the list: a count of 0 is
    // empty, a count of 3 is not.
    isEmpty: ({ statistics }) => !statistics.competencycount,
    reloadOnReturn: true,
    errorMessage: 'addon.competency.errorload',
  });
  /** Whose competencies are shown, when it is somebody else. */
  user?: CoreUserSummaryRecord;

  get competencies(): AddonCompetencyCourseCompetenciesRecord | undefined {
    return this.content.value;
  }

  /**
   * May be read only once the content is there, because taking the statistics from an undefined
   * value throws.
   */
  protected get showsLeastProficient(): boolean {
    const { canmanagecoursecompetencies, leastproficientcount } = this.competencies!.statistics;

    // Both are needed: a manager with a count of 0 gets false, and so does anybody else with a
    // count of 2.
    return canmanagecoursecompetencies && leastproficientcount > 0;
  }

  async ngOnInit(): Promise<void> {
    // Not awaited, so that the lookup of the user starts at once and doesn't wait for the
    // competencies.
    void this.content.load();
    this.user = await this.helper.getOther(this.userId, this.content.siteId);
  }

  openCompetency(competencyId: number): void {
    const { courseId, userId } = this;
    // A controller that wasn't found is null here, and the helper gets undefined in its place.
    void this.helper.openCompetency(this.nav ?? undefined, { competencyId, courseId, userId });
  }

  /**
   * Sends the course along as the context in which the summary page formats its texts. Without a
   * controller nothing happens.
   */
  openCompetencySummary(competencyId: number): void {
    const context = { contextLevel: 'course', contextInstanceId: this.courseId };
    void this.nav?.push('AddonCompetencyCompetencySummaryPage', { competencyId, ...context });
  }

  protected idOf({ competency }: AddonCompetencyCourseCompetencyRecord): number {
    return competency.id;
  }

  /**
   * Joins the texts of the selected options with a space. With A and C selected and B not, the
   * result is "A C"; with none selected it is an empty string.
   */
  protected outcomeOf({ ruleoutcomeoptions }: AddonCompetencyCourseCompetencyRecord): string {
    return ruleoutcomeoptions
      .filter(({ selected }) => selected)
      .map(({ text }) => text)
      .join(' ');
  }
}
