/*
 * Shows a text that asks nothing, and sends back the site's hidden field that says the text was
 * seen. prepare() copies the name and value of that field into the question, and the template
 * makes a new input of them beside the text.
 */
import { Component } from '@angular/core';

import { CoreQuestionBaseComponent } from '@core/question/classes/base-question-component';
import { CoreQuestionComponentsModule } from '.@core/question/components/components.module';

declare module '@core/question/server' {
  interface CoreQuestionRecord {
    /** Tells the site that the user has seen the text. */
    seenInput?: { name: string; value: string };
  }
}

/** A text between the questions. */
@Component({
  selector: 'addon-qtype-description',
  imports: [CoreQuestionComponentsModule],
  template: `@if (question.text !== undefined) {
    @if (question.seenInput; as seen) {
      <input type="hidden" [attr.name]="seen.name" [value]="seen.value" />
    }
    <div class="item-text-wrap"><core-question-text [of]="this" [text]="question.text" /></div>
  }`,
})
export class AddonQtypeDescriptionComponent extends CoreQuestionBaseComponent {
  constructor() {
    super('AddonQtypeDescriptionComponent');
  }

  protected prepare(element: HTMLElement): void {
    // Only the end of the name is compared, since what stands before it may differ.
    const input = element.querySelector<HTMLInputElement>('input[type="hidden"][name$="-seen"]');
    // Without such a field the template leaves the input out.
    this.question.seenInput = input ? { name: input.name, value: input.value } : undefined;
  }
}
