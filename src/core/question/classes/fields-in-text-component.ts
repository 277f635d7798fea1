import { Directive, ElementRef, inject } from '@angular/core';

import { CoreQuestionBaseComponent } from './base-question-component';

/** Base of the types whose fields stand in the text. They stay there under the server's names. */
@Directive()
export abstract class CoreQuestionFieldsInTextComponent extends CoreQuestionBaseComponent {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  questionRendered(): void {
    this.showResults(this.element);
  }

  protected prepare(): void {
    // The text is all there is.
  }
}
