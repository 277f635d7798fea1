/*
 * Shows a text with selection lists in its gaps. The component only gives the template and its
 * name; once the text is rendered the template calls questionRendered(), which comes from the base
 * class, as does the rest of the work.
 */
import { Component } from '@angular/core';

import { CoreQuestionFieldsInTextComponent } from '@core/question/classes/fields-in-text-component';
import { CoreQuestionComponentsModule } from '.@core/question/components/components.module';

/** A text whose missing words are chosen from lists. */
@Component({
  selector: 'addon-qtype-gapselect',
  imports: [CoreQuestionComponentsModule],
  template: `@if (question.text !== undefined) {
    <div class="addon-qtype-gapselect-container core-question-fields">
      <core-question-text [of]="this" [text]="question.text" (afterRender)="questionRendered()" />
    </div>
  }`,
})
export class AddonQtypeGapSelectComponent extends CoreQuestionFieldsInTextComponent {
  constructor() {
    super('AddonQtypeGapSelectComponent');
  }
}
