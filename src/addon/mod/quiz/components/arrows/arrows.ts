import { Component, EventEmitter, Input, Output } from '@angular/core';

import { CoreIconComponent } from '@components/icon/icon';
import { CoreTranslatePipe } from '@pipes/translate';

/** Leads to the pages before and after the one that is shown, with room for something between them. */
@Component({
  selector: 'addon-mod-quiz-arrows',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `
    @if (previousPage >= 0) {
      <button
        type="button"
        class="core-icon-button"
        [attr.aria-label]="'core.previous' | translate"
        (click)="changePage.emit(previousPage)"
      >
        <core-icon name="ios-arrow-back" />
      </button>
    }
    <div class="addon-mod_quiz-between"><ng-content /></div>
    @if (nextPage >= -1) {
      <button
        type="button"
        class="core-icon-button"
        [attr.aria-label]="'core.next' | translate"
        (click)="changePage.emit(nextPage)"
      >
        <core-icon name="ios-arrow-forward" />
      </button>
    }
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: 44px minmax(0, 1fr) 44px;
      align-items: center;
      padding-inline: max(var(--space-2), (100% - 46rem) / 2);
    }

    .addon-mod_quiz-between {
      grid-column: 2;
      container-type: inline-size;
    }
  `,
})
export class AddonModQuizArrowsComponent {
  /** Below 0 for none. */
  @Input({ required: true }) previousPage!: number;
  /** -1 for the summary, below that for none. */
  @Input({ required: true }) nextPage!: number;
  @Output() readonly changePage = new EventEmitter<number>();
}
