import { Directive, ElementRef, inject } from '@angular/core';

import { CoreQuestionBaseComponent } from './base-question-component';

/** Base of the types whose fields stand in the text. They stay there under the server's names. */
@Directive()
export abstract class CoreQuestionFieldsInTextComponent extends CoreQuestionBaseComponent {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  /** Shows which of them are right, once that may be known. */
  questionRendered(): void {
    this.questionHelper.replaceCorrectnessClasses(this.element);
    this.questionHelper.replaceFeedbackClasses(this.element);
    this.questionHelper.treatCorrectnessIcons(this.element);
    this.questionHelper.treatCorrectnessIconsClicks(
      this.element,
      this.component,
      this.componentId,
      this.contextLevel,
      this.contextInstanceId,
      this.courseId,
    );
  }

  protected prepare(): void {
    // The text is all there is.
  }
}
