import { Component } from '@angular/core';

import { CoreQuestionBaseComponent } from '@core/question/classes/base-question-component';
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
export class AddonQtypeShortAnswerComponent extends CoreQuestionBaseComponent {
  constructor() {
    super('AddonQtypeShortAnswerComponent');
  }

  protected prepare(element: HTMLElement): boolean {
    this.question.input = readInput(element);

    return !!this.question.input;
  }
}
