import { Component, Input } from '@angular/core';

import { parseMarkup } from '@providers/utils/sanitizer';
import type { CoreQuestionRecord } from '@core/question/server';

declare module '@core/question/server' {
  interface CoreQuestionRecord {
    /** Tells the site that the user has seen the text. */
    behaviourSeenInput?: { name: string; value: string };
  }
}

export function loadSeenInput(question: CoreQuestionRecord): void {
  const input = parseMarkup(question.html).querySelector<HTMLInputElement>('input[type="hidden"][name$="-seen"]');
  question.behaviourSeenInput = input ? { name: input.name, value: input.value } : undefined;
}

@Component({
  selector: 'addon-qbehaviour-informationitem',
  template: `@if (question.behaviourSeenInput) {
    <input type="hidden" [attr.name]="question.behaviourSeenInput!.name" [value]="question.behaviourSeenInput!.value" />
  }`,
})
export class AddonQbehaviourInformationItemComponent {
  @Input() question!: CoreQuestionRecord;
}
