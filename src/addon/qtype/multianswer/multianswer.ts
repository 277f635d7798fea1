/*
 * Shows a text with fields of several kinds in it. The component only adds the template and its
 * name to the base class, whose questionRendered() is called by the template after the text has
 * been rendered.
 */
import { Component } from '@angular/core';

import { CoreQuestionFieldsInTextComponent } from '@core/question/classes/fields-in-text-component';
import { CoreQuestionComponentsModule } from '.@core/question/components/components.module';

/** A text with questions of several kinds in it. */
@Component({
  selector: 'addon-qtype-multianswer',
  imports: [CoreQuestionComponentsModule],
  template: `@if (question.text !== undefined) {
    <div class="addon-qtype-multianswer-container core-question-fields">
      <core-question-text [of]="this" [text]="question.text" (afterRender)="questionRendered()" />
    </div>
  }`,
})
export class AddonQtypeMultiAnswerComponent extends CoreQuestionFieldsInTextComponent {
  constructor() {
    super('AddonQtypeMultiAnswerComponent');
  }
}
