/*
 * Loads one competency as a user is rated in it, and derives the rating, the person and the
 * context of the texts from the answer. The getters copy nothing: they read the loader's value
 * each time, so after a reload they agree with each other. Whether a plan or a course is meant
 * follows from the params. Other competencies open as summaries on the page's own navigation and
 * get the context handed on.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import type { CoreUserSummaryRecord } from '@core/user/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { injectPageNav } from '@directives/page-nav';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';

import { AddonCompetencyActivitiesComponent } from '../../components/activities/activities';
import { AddonCompetencyNameComponent } from '../../components/name/name';
import { AddonCompetencyPathComponent } from '../../components/path/path';
import { AddonCompetencyRatingComponent } from '../../components/rating/rating';
import { type AddonCompetencyPlace, AddonCompetencyProvider } from '../../providers/competency';
import { ratingOf } from '../../rating';
import type { AddonCompetencyUserCompetencyRecord, AddonCompetencyUserCompetencySummaryRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    /**
     * The same type that the provider takes, so the params can be passed on as they are.
     */
    AddonCompetencyCompetencyPage: AddonCompetencyPlace;
  }
}

/** A competency of a user in a learning plan or in a course, and what speaks for the rating. */
@Component({
  selector: 'page-addon-competency-competency',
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
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'competency.html',
  styleUrl: 'competency.scss',
})
export class AddonCompetencyCompetencyPage implements OnInit {
  /**
   * Has to stay the first field, since courseId is worked out from it while the page is being
   * created.
   */
  private readonly params = inject(CoreNavParams<'AddonCompetencyCompetencyPage'>).data;
  /** Nothing in a learning plan. */
  readonly courseId = this.params.planId ? undefined : this.params.courseId;

  private readonly getNav = injectPageNav();
  /**
   * Kept from the creation of the page and compared with the user of each answer.
   */
  private readonly ownId = inject(CoreSitesProvider).getCurrentSiteUserId();
  private readonly provider = inject(AddonCompetencyProvider);

  readonly content = new CoreLoader<AddonCompetencyUserCompetencySummaryRecord>({
    // The whole params go to the provider here and in the invalidation, so both speak of the same
    // user, plan or course.
    fetch: ({ siteId, preSets }) => this.provider.getUserCompetency(this.params, siteId, preSets),
    invalidate: (siteId) => this.provider.invalidateUserCompetency(this.params, siteId),
    reloadOnReturn: true,
    errorMessage: 'addon.competency.errorload',
  });

  /**
   * Undefined until the first load has succeeded, and the getters built on it have to allow for
   * that.
   */
  get competency(): AddonCompetencyUserCompetencySummaryRecord | undefined {
    return this.content.value;
  }

  /** Whose competency it is, when it is somebody else's. */
  get user(): CoreUserSummaryRecord | undefined {
    const user = this.competency?.user;

    // With the own id 5, an answer about user 5 gives undefined and one about user 8 gives that
    // user.
    return user?.id === this.ownId ? undefined : user;
  }

  get userCompetency(): AddonCompetencyUserCompetencyRecord | undefined {
    // Before the load this stops at undefined, and ratingOf is never called without a record.
    return this.competency && ratingOf(this.competency);
  }

  /** In which the texts are formatted. */
  get context(): { contextLevel: string; contextInstanceId: number } {
    // Course 12 gives the context "course" with 12. In a plan there is no course, so the texts
    // belong to the user: "user" with 8 for user 8. That id comes from the answer, so in a plan
    // this may be read only after the load, or it throws.
    return this.courseId
      ? { contextLevel: 'course', contextInstanceId: this.courseId }
      : { contextLevel: 'user', contextInstanceId: this.competency!.user.id };
  }

  ngOnInit(): void {
    void this.content.load();
  }

  /**
   * The navigation is asked for at the click, not kept from the start, and nothing happens when
   * there is none. In a plan the context needs the loaded competency.
   */
  openCompetencySummary(competencyId: number): void {
    void this.getNav()?.push('AddonCompetencyCompetencySummaryPage', { competencyId, ...this.context });
  }
}
