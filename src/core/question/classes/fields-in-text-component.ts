import { Directive, ElementRef, inject } from '@angular/core';

import { CoreQuestionBaseComponent } from './base-question-component';

/** Base of the types whose fields may stand in the text. They stay there under the server's names. */
@Directive()
export abstract class CoreQuestionFieldsInTextComponent extends CoreQuestionBaseComponent {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  questionRendered(): void {
    const text = this.element.querySelector('.core-question-fields');
    if (text) {
      this.showResults(text);
    }
  }

  /** Does nothing where the text is all there is. */
  protected prepare(_element: HTMLElement): boolean | void {
    return undefined;
  }
}
