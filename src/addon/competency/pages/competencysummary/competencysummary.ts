/*
 * Shows one competency without a user or a rating: its name, its description if it has one, and
 * its path. A step of the path reports an id, and the page answers by pushing another page of its
 * own kind. Going up the hierarchy therefore builds a stack, and each step back returns to the
 * competency before. The context of the texts travels along from page to page.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { injectPageNav } from '@directives/page-nav';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonCompetencyNameComponent } from '../../components/name/name';
import { AddonCompetencyPathComponent } from '../../components/path/path';
import { AddonCompetencyProvider } from '../../providers/competency';
import type { AddonCompetencySummaryRecord } from '../../server';

/**
 * Without this entry neither the params below nor a push with this page's name would be typed.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    /** The context is that of the texts: where the user comes from. */
    AddonCompetencyCompetencySummaryPage: {
      /**
       * The one param that decides what is loaded.
       */
      competencyId: number;
      /**
       * The kind of context and its id belong together: "course" with the id of a course, or
       * "user" with that of a user. Both go to the text formatter and have no part in the loading.
       */
      contextLevel?: string;
      contextInstanceId?: number;
    };
  }
}

/** A competency by itself. Its path leads on to those above it. */
@Component({
  selector: 'page-addon-competency-competency-summary',
  imports: [
    AddonCompetencyNameComponent,
    AddonCompetencyPathComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>
          @if (summary.value; as shown) {
            <bdi><addon-competency-name [competency]="shown.competency" /></bdi>
          }
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <core-refresher [enabled]="summary.loaded" (refresh)="summary.refresh($event)" />
      <core-loaded [by]="summary">
        @if (summary.value; as shown) {
          <div class="core-card">
            @if (shown.competency.description) {
              <core-format-text
                [text]="shown.competency.description"
                [contextLevel]="params.contextLevel"
                [contextInstanceId]="params.contextInstanceId"
              />
            }
            <dl class="core-facts">
              <dt>{{ 'addon.competency.path' | translate }}</dt>
              <dd>
                <addon-competency-path
                  [competenciesOnly]="true"
                  [path]="shown.comppath"
                  (opened)="openCompetencySummary($event)"
                />
              </dd>
            </dl>
          </div>
        }
      </core-loaded>
    </ion-content>`,
})
export class AddonCompetencyCompetencySummaryPage implements OnInit {
  /**
   * Not private, because the template reads the context from it.
   */
  readonly params = inject(CoreNavParams<'AddonCompetencyCompetencySummaryPage'>).data;

  /**
   * Called here because injecting works only while the page is being created. What it returns is a
   * function, which is asked at the click.
   */
  private readonly getNav = injectPageNav();
  private readonly provider = inject(AddonCompetencyProvider);

  /**
   * Asks for no reload on return, as the pages with ratings do; going back through a stack of
   * summaries shows them as they were.
   */
  readonly summary = new CoreLoader<AddonCompetencySummaryRecord>({
    // Fetched and invalidated by the id alone, so the same competency reached from a course and
    // from a plan is the same request.
    fetch: ({ siteId, preSets }) => this.provider.getCompetencySummary(this.params.competencyId, siteId, preSets),
    invalidate: (siteId) => this.provider.invalidateCompetencySummary(this.params.competencyId, siteId),
    errorMessage: 'addon.competency.errorload',
  });

  ngOnInit(): void {
    // Not awaited: the template shows the name and the card as soon as the loader has a value.
    void this.summary.load();
  }

  /**
   * Called by the path with the id of an ancestor.
   */
  openCompetencySummary(competencyId: number): void {
    // The new id has to come after the spread, which brings the old one along. From competency 3
    // in course 12, opening 1 gives competency 1 in course 12; the other way round competency 3
    // would open again.
    void this.getNav()?.push('AddonCompetencyCompetencySummaryPage', { ...this.params, competencyId });
  }
}
