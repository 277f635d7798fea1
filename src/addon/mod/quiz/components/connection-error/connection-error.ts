import { Component } from '@angular/core';

import { CorePipesModule } from '.@pipes/pipes.module';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModQuizConnectionErrorComponent: {};
  }
}

/** Says that the answers of an attempt could not be saved for now. */
@Component({
  selector: 'addon-mod-quiz-connection-error',
  imports: [CorePipesModule],
  template: `<div class="core-padding">{{ 'addon.mod_quiz.connectionerror' | translate }}</div>`,
})
export class AddonModQuizConnectionErrorComponent {}
