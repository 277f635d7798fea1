/*
 * Lists the learning plans of one user and opens them in the split view beside the list. The user
 * is settled when the page is created, and loading and invalidating both go by that id. A click
 * marks the row and pushes the plan; nothing opens by itself after the load. Due dates come in
 * seconds and are multiplied by 1000 for the date pipe, and a plan with a date of 0 shows none.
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
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';

import { AddonCompetencyProvider } from '../../providers/competency';
import type { AddonCompetencyPlanRecord } from '../../server';

/**
 * Merged into the shared interface, so that a push to this page is checked against its params.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    /** Without a user one's own. */
    AddonCompetencyPlanListPage: { userId?: number };
  }
}

/** Colours of the chips, by the status of a plan. Drafts and active plans have none. */
const COLOURS: Record<number, string> = { 2: 'core-good', 3: 'core-info', 4: 'core-info' };

/** The learning plans of a user, with the opened one beside them. */
@Component({
  selector: 'page-addon-competency-planlist',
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
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>{{ 'addon.competency.userplans' | translate }}</ion-title>
      </ion-toolbar>
    </ion-header>
    <core-split-view>
      <ion-content>
        <core-refresher [enabled]="plans.loaded" (refresh)="plans.refresh($event)" />
        <core-loaded [by]="plans" emptyIcon="map" [emptyMessage]="'addon.competency.noplanswerecreated' | translate">
          <ion-list>
            @for (plan of plans.value; track plan.id) {
              <ion-item
                button
                [detail]="false"
                [title]="plan.name"
                [class.core-split-item-selected]="plan.id === planId"
                (click)="openPlan(plan.id)"
              >
                <ion-label>
                  <h2>
                    <bdi>{{ plan.name }}</bdi>
                  </h2>
                  @if (plan.duedate > 0) {
                    <p>
                      {{ 'addon.competency.duedate' | translate }}{{ 'core.labelsep' | translate
                      }}{{ plan.duedate * 1000 | coreFormatDate: 'strftimedatetimeshort' }}
                    </p>
                  }
                  <span [class]="'core-chip ' + statusColorOf(plan)">{{ plan.statusname }}</span>
                </ion-label>
              </ion-item>
            }
          </ion-list>
        </core-loaded>
      </ion-content>
    </core-split-view>`,
})
export class AddonCompetencyPlanListPage implements OnInit {
  /**
   * Used only on a click, when the view has long been built.
   */
  @ViewChild(CoreSplitViewComponent) private splitView!: CoreSplitViewComponent;

  /**
   * Text is accepted, so "8" becomes 8. A param that is left out becomes NaN, and "||" replaces
   * that as well as 0 with the current user, where "??" would keep both.
   */
  readonly userId =
    Number(inject(CoreNavParams<'AddonCompetencyPlanListPage'>).get('userId')) ||
    inject(CoreSitesProvider).getCurrentSiteUserId();

  private readonly provider = inject(AddonCompetencyProvider);

  /**
   * Has to come after userId only in meaning: the callbacks read it when they run, and it doesn't
   * change afterwards.
   */
  readonly plans = new CoreLoader<AddonCompetencyPlanRecord[]>({
    fetch: ({ siteId, preSets }) => this.provider.getLearningPlans(this.userId, siteId, preSets),
    invalidate: (siteId) => this.provider.invalidateLearningPlans(this.userId, siteId),
    // An answer without plans counts as empty and gets the message with the map, while a failed
    // request is told with the error message below.
    isEmpty: (plans) => !plans.length,
    errorMessage: 'addon.competency.errorloadplans',
  });
  /** The plan that was opened last. */
  planId?: number;

  ngOnInit(): void {
    // Not awaited, since nothing has to follow the load here.
    void this.plans.load();
  }

  openPlan(planId: number): void {
    // Kept on the page, because the list stays on show beside the plan and has to mark its row.
    this.planId = planId;
    // Only the id is passed, and the plan page loads the details itself.
    void this.splitView.push('AddonCompetencyPlanPage', { planId });
  }

  protected statusColorOf({ status }: AddonCompetencyPlanRecord): string {
    // Status 2 gives "core-good". Status 0 or any other without an entry gives an empty string, so
    // that the chip keeps its plain look and the word "undefined" doesn't end up among its
    // classes.
    return COLOURS[status] ?? '';
  }
}
