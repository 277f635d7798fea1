/*
 * Lists the competencies of a learning plan or of a course and opens them in the split view beside
 * the list. The page params choose the source: a planId wins, and without one the course and user
 * are taken. Fetching, invalidating and opening each make this choice, so they have to be changed
 * together. After the first load a competency named in the params opens by itself, provided the
 * split view is on.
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

import { AddonCompetencyNameComponent } from '../../components/name/name';
import { AddonCompetencyRatingComponent } from '../../components/rating/rating';
import { type AddonCompetencyPlace, AddonCompetencyProvider } from '../../providers/competency';
import type {
  AddonCompetencyCourseCompetencyRecord,
  AddonCompetencyPlanCompetencyRecord,
  AddonCompetencyPlanRecord,
} from '../../server';

/**
 * Merges the page into the shared interface, which is how CoreNavParams knows the type of its
 * params by the page's name.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    /** With a competency it opens that one first. */
    AddonCompetencyCompetenciesPage: Partial<AddonCompetencyPlace>;
  }
}

/**
 * What the two answers have in common as far as the list needs it. The plan is there only for a
 * learning plan and gives the title; a course falls back to a translated one.
 */
interface Competencies {
  plan?: AddonCompetencyPlanRecord;
  /**
   * Both kinds of entry carry a competency and can be rated, and the rows use nothing else.
   */
  competencies: (AddonCompetencyPlanCompetencyRecord | AddonCompetencyCourseCompetencyRecord)[];
}

/** The competencies of a learning plan or of a course, with the opened one beside them. */
@Component({
  selector: 'page-addon-competency-competencies',
  imports: [
    AddonCompetencyNameComponent,
    AddonCompetencyRatingComponent,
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
        <ion-title>
          <bdi>{{ competencies.value?.plan?.name ?? ('addon.competency.coursecompetencies' | translate) }}</bdi>
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <core-split-view>
      <ion-content>
        <core-refresher [enabled]="competencies.loaded" (refresh)="competencies.refresh($event)" />
        <core-loaded [by]="competencies">
          <ion-list>
            <ion-item
              *coreVirtualFor="let entry of competencies.value?.competencies; by: idOf"
              button
              [detail]="false"
              [title]="entry.competency.shortname"
              [class.core-split-item-selected]="entry.competency.id === competencyId"
              (click)="openCompetency(entry.competency.id)"
            >
              <ion-label>
                <h2><addon-competency-name [competency]="entry.competency" /></h2>
                <addon-competency-rating [of]="entry" />
              </ion-label>
            </ion-item>
          </ion-list>
        </core-loaded>
      </ion-content>
    </core-split-view>`,
})
export class AddonCompetencyCompetenciesPage implements OnInit {
  /**
   * Filled in with the view, after ngOnInit has begun, so it is used only after the load there or
   * on a click.
   */
  @ViewChild(CoreSplitViewComponent) private splitView!: CoreSplitViewComponent;

  /**
   * Has to stand above competencyId, which takes its first value from it.
   */
  private readonly params = inject(CoreNavParams<'AddonCompetencyCompetenciesPage'>).data;
  private readonly provider = inject(AddonCompetencyProvider);

  readonly competencies = new CoreLoader<Competencies>({
    fetch: ({ siteId, preSets }) => {
      const { planId, courseId, userId } = this.params;

      // With planId 7 the plan is fetched and any course is ignored. Without a planId there must
      // be a courseId: the params are all optional, so the compiler doesn't check it.
      return planId
        ? this.provider.getLearningPlan(planId, siteId, preSets)
        : this.provider.getCourseCompetencies(courseId!, userId, siteId, preSets);
    },
    // Has to choose as the fetch does, or a refresh of a plan would invalidate a course.
    invalidate: (siteId) => {
      const { planId, courseId, userId } = this.params;

      return planId
        ? this.provider.invalidateLearningPlan(planId, siteId)
        : this.provider.invalidateCourseCompetencies(courseId!, userId, siteId);
    },
    reloadOnReturn: true,
    errorMessage: 'addon.competency.errorload',
  });
  /** The competency that was opened last. */
  competencyId = this.params.competencyId;

  async ngOnInit(): Promise<void> {
    // Waited for, so that the list is loaded and the split view is set before a competency is
    // opened.
    await this.competencies.load();
    // With the split view off nothing is opened, and the user starts at the list.
    if (this.competencyId && this.splitView.isOn()) {
      this.openCompetency(this.competencyId);
    }
  }

  openCompetency(competencyId: number): void {
    const { planId, courseId, userId } = this.params;
    // Marks the row as selected, also when the competency is opened from ngOnInit and not by a
    // click.
    this.competencyId = competencyId;
    // Passes only the ids of the source in use. The competency page also looks at planId first, so
    // list and competency speak of the same plan or course.
    void this.splitView.push(
      'AddonCompetencyCompetencyPage',
      planId ? { competencyId, planId } : { competencyId, courseId, userId },
    );
  }

  /**
   * Handed to the virtual list as a bare function, so it must not use "this". Entries of a course
   * work as well, since only the competency is read.
   */
  protected idOf({ competency }: AddonCompetencyPlanCompetencyRecord): number {
    return competency.id;
  }
}
