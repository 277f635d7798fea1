import { Component, Input } from '@angular/core';

import { CorePipesModule } from '.@pipes/pipes.module';

import type { AddonModQuizQuizRecord } from '../providers/helper';

/** Says that the time begins to run. Sending the form confirms it. */
@Component({
  selector: 'addon-mod-quiz-access-time-limit',
  imports: [CorePipesModule],
  template: `
    <h2 class="core-heading">{{ 'addon.mod_quiz.confirmstartheader' | translate }}</h2>
    <p>{{ 'addon.mod_quiz.confirmstart' | translate: { $a: quiz.readableTimeLimit } }}</p>
  `,
})
export class AddonModQuizAccessTimeLimitComponent {
  @Input() quiz!: AddonModQuizQuizRecord;
}
