/*
 * Shows one workshop assessment twice, under the strategy names 'stars' and 'unknown'. The page
 * asks the site which workshop to use, loads that workshop and hands the joined answer to the
 * template, which draws nothing of it before the value is there. The component with the stars
 * draws a group of radio buttons for each criterion and writes the choice straight into the values
 * it was given.
 */
import { Component, Input, type OnInit, inject } from '@angular/core';

import { AddonModWorkshopAssessmentStrategyComponent } from '@addon/mod/workshop/components/assessment-strategy/assessment-strategy';
import type { AddonWorkshopAssessmentStrategyData } from '@addon/mod/workshop/providers/strategy-delegate';
import { AddonModWorkshopProvider } from '@addon/mod/workshop/providers/workshop';
import type { AddonModWorkshopPlace } from '@addon/mod/workshop/server';
import { CoreLoader } from '@providers/loader/loader';
import { CoreSitesProvider } from '@providers/sites';

import { GALLERY_PARTS, GalleryPartComponent } from '../gallery-page';

interface GalleryWorkshop {
  cmid: number;
  assessmentid: number;
}

/**
 * Merges the function into the shared interface, so that the compiler knows its name, parameters
 * and answer. This exists for types only; the practice site has to supply the function itself.
 */
declare module '@classes/server' {
  interface ServerFunctions {
    gallery_get_workshop: { params: {}; answer: GalleryWorkshop };
  }
}

/** Stars for each criterion: a strategy that the workshop knows nothing of. */
@Component({
  selector: 'gallery-stars',
  template: `@for (criterion of assessment.form.fields; track $index; let position = $index) {
    <fieldset>
      <legend>{{ criterion.dimtitle }}</legend>
      @for (stars of [1, 2, 3]; track stars) {
        <label>
          <input
            type="radio"
            [name]="'stars_' + position"
            [disabled]="!edit"
            [checked]="selectedValues[position]['stars'] === stars"
            (change)="selectedValues[position]['stars'] = stars"
          />
          {{ '★'.repeat(stars) }}
        </label>
      }
      <p class="text-danger">{{ fieldErrors['stars_' + position] }}</p>
    </fieldset>
  }`,
})
export class GalleryStarsComponent {
  @Input() assessment!: AddonWorkshopAssessmentStrategyData['assessment'];
  /**
   * Changed in place: a radio button sets 'stars' in the item at its position, so whoever passed
   * the array sees the choice without an event. The template reads that item for each criterion,
   * so the array needs an object for every field of the form; the empty default suits only a form
   * without fields.
   */
  @Input() selectedValues: AddonWorkshopAssessmentStrategyData['selectedValues'] = [];
  /**
   * The keys count positions from 0, so the message for the first criterion is under 'stars_0',
   * which is also the name of its radio group.
   */
  @Input() fieldErrors: AddonWorkshopAssessmentStrategyData['fieldErrors'] = {};
  @Input() edit = false;
}

/** An assessment with a strategy of the gallery's own, and one with a strategy that nobody knows. */
@Component({
  selector: 'page-gallery-strategy',
  imports: [AddonModWorkshopAssessmentStrategyComponent, GALLERY_PARTS, GalleryPartComponent],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Grading strategy</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <core-loaded [by]="content">
        @if (content.value; as shown) {
          @for (strategy of ['stars', 'unknown']; track strategy) {
            <gallery-part [name]="strategy">
              <addon-mod-workshop-assessment-strategy
                [edit]="true"
                saveText="Save"
                [workshop]="shown.workshop"
                [access]="shown.access"
                [assessmentId]="shown.assessmentid"
                [strategy]="strategy"
              />
            </gallery-part>
          }
        }
      </core-loaded>
    </ion-content>`,
})
export class GalleryStrategyPage implements OnInit {
  private readonly sites = inject(CoreSitesProvider);
  private readonly workshops = inject(AddonModWorkshopProvider);

  protected readonly content = new CoreLoader<AddonModWorkshopPlace & GalleryWorkshop>({
    fetch: async ({ siteId, preSets }) => {
      // Has to be finished before the workshop is asked for, because that request needs its cmid.
      // Both use the same site and settings, so the two halves of the result belong together.
      const known = await (await this.sites.getSite(siteId)).read('gallery_get_workshop', {}, preSets);

      // Where both answers have a property of the same name, the one from the workshop wins, as it
      // is spread last.
      return { ...known, ...(await this.workshops.getWorkshop(known.cmid, siteId, preSets)) };
    },
    errorMessage: 'addon.mod_workshop.errorassessment',
  });

  ngOnInit(): void {
    // Not awaited: the template follows the loader, which is handed to core-loaded.
    void this.content.load();
  }
}
