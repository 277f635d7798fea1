/*
 * Shows a learning plan with its competencies and, when it is somebody else's, that person. Whose
 * plan it is becomes known only with the answer, so the user is looked up once the loader shows
 * the plan, and the page doesn't wait for it. Competencies open through the helper with the id of
 * the plan, which is enough for the next page to find the right rating.
 */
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
import type { CoreUserSummaryRecord } from '@core/user/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { injectPageNav } from '@directives/page-nav';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonCompetencyNameComponent } from '../../components/name/name';
import { AddonCompetencyRatingComponent } from '../../components/rating/rating';
import { AddonCompetencyProvider } from '../../providers/competency';
import { AddonCompetencyHelperProvider } from '../../providers/helper';
import type { AddonCompetencyPlanCompetencyRecord, AddonCompetencyPlanDetailsRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    /**
     * The owner is no param, because the plan itself names them.
     */
    AddonCompetencyPlanPage: { planId: number };
  }
}

/** What somebody has set out to learn, and how far they have come. */
@Component({
  selector: 'page-addon-competency-plan',
  imports: [
    AddonCompetencyNameComponent,
    AddonCompetencyRatingComponent,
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
  templateUrl: 'plan.html',
})
export class AddonCompetencyPlanPage implements OnInit {
  /**
   * Turned into a number, so that an id given as text works too: "7" becomes 7.
   */
  readonly planId = Number(inject(CoreNavParams<'AddonCompetencyPlanPage'>).get('planId'));

  private readonly getNav = injectPageNav();
  private readonly helper = inject(AddonCompetencyHelperProvider);
  private readonly provider = inject(AddonCompetencyProvider);

  /**
   * Fetches and invalidates by the same plan id, so that a refresh concerns the plan on show.
   */
  readonly content = new CoreLoader<AddonCompetencyPlanDetailsRecord>({
    fetch: ({ siteId, preSets }) => this.provider.getLearningPlan(this.planId, siteId, preSets),
    invalidate: (siteId) => this.provider.invalidateLearningPlan(this.planId, siteId),
    // Started without waiting: the plan is on the screen already, and the person is added when the
    // lookup is done.
    onShown: ({ plan }) => void this.loadUser(plan.userid),
    reloadOnReturn: true,
    errorMessage: 'addon.competency.errorload',
  });
  /** Whose plan it is, when it is somebody else's. */
  user?: CoreUserSummaryRecord;

  /**
   * Undefined until the plan has been loaded.
   */
  get plan(): AddonCompetencyPlanDetailsRecord | undefined {
    return this.content.value;
  }

  ngOnInit(): void {
    void this.content.load();
  }

  openCompetency(competencyId: number): void {
    // Sends no course or user. The competency page takes a planId as the sign that a plan is
    // meant.
    void this.helper.openCompetency(this.getNav(), { competencyId, planId: this.planId });
  }

  /**
   * Identifies a row by its competency, so it can be recognised when a reload brings new objects.
   * It does without "this" and can be passed as a bare function.
   */
  protected idOf({ competency }: AddonCompetencyPlanCompetencyRecord): number {
    return competency.id;
  }

  private async loadUser(userId: number): Promise<void> {
    // Looks the person up only while there is none, so a reload doesn't fetch them again. When the
    // lookup gives nothing, the field stays undefined and the next call asks once more. The site
    // is the loader's, so that person and plan come from the same one.
    this.user ??= await this.helper.getOther(userId, this.content.siteId);
  }
}
