import { Component, EventEmitter, Input, Output } from '@angular/core';

import { CoreFormatTextDirective } from '@directives/format-text/format-text';

/** Where the texts of a question belong: the component of its type, or the host. */
export interface CoreQuestionTextOwner {
  component?: string;
  componentId?: number;
  contextLevel?: string;
  contextInstanceId?: number;
  courseId?: number;
}

/** A text of a question, formatted where the question belongs: `<core-question-text [of]="this" [text]="question.text" />`. */
@Component({
  selector: 'core-question-text',
  imports: [CoreFormatTextDirective],
  template: `<core-format-text
    [text]="text"
    [component]="of.component"
    [componentId]="of.componentId"
    [contextLevel]="of.contextLevel"
    [contextInstanceId]="of.contextInstanceId"
    [courseId]="of.courseId"
    (afterRender)="afterRender.emit()"
  />`,
})
export class CoreQuestionTextComponent {
  @Input({ required: true }) of!: CoreQuestionTextOwner;
  @Input() text?: string;
  @Output() readonly afterRender = new EventEmitter<void>();
}
