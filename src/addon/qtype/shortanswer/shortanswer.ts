import { Component } from '@angular/core';

import { CoreQuestionFieldsInTextComponent } from '@core/question/classes/fields-in-text-component';
import { type CoreQuestionInput, readInput } from '@core/question/classes/question-input';
import { CoreQuestionComponentsModule } from '.@core/question/components/components.module';

declare module '@core/question/server' {
  interface CoreQuestionRecord {
    input?: CoreQuestionInput;
  }
}

/** A question that is answered with a few words. */
@Component({
  selector: 'addon-qtype-shortanswer',
  imports: [CoreQuestionComponentsModule],
  templateUrl: 'shortanswer.html',
})
export class AddonQtypeShortAnswerComponent extends CoreQuestionFieldsInTextComponent {
  constructor() {
    super('AddonQtypeShortAnswerComponent');
  }

  protected override prepare(element: HTMLElement): boolean {
    this.question.input = readInput(element);

    return !!this.question.input;
  }
}
