/*
 * Turns the ratings of an entry into a single chip with the name of the grade, coloured and ticked
 * when the user is proficient. Which rating counts is decided by ratingOf, which the competency
 * page asks as well.
 */
import { Component, Input } from '@angular/core';

import { CoreIconComponent } from '@components/icon/icon';
import { CoreTranslatePipe } from '@pipes/translate';

import { ratingOf } from '../../rating';
import type { AddonCompetencyRatings } from '../../server';

/** How somebody is rated. A step on the way is no error, so it isn't red. */
@Component({
  selector: 'addon-competency-rating',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `@if (rating?.gradename) {
    <span class="core-chip" [class.core-good]="rating?.proficiency">
      @if (rating?.proficiency) {
        <core-icon name="checkmark" [label]="'addon.competency.proficient' | translate" />
      }
      {{ rating?.gradename }}
    </span>
  }`,
  styles: `
    :host {
      display: block;
    }
    /* Below the name in a row. */
    :host-context(ion-label) {
      margin-top: var(--space-1);
    }
  `,
})
export class AddonCompetencyRatingComponent {
  /**
   * Takes the whole entry, so callers needn't choose a rating themselves.
   */
  @Input({ required: true }) of!: AddonCompetencyRatings;

  /**
   * Worked out at each read, so it follows a new input. Without a grade name no chip is drawn.
   */
  protected get rating() {
    return ratingOf(this.of);
  }
}
