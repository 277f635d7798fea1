import { Component, Input } from '@angular/core';

import { parseMarkup } from '@providers/utils/sanitizer';
import type { CoreQuestionRecord } from '@core/question/server';
import { CorePipesModule } from '.@pipes/pipes.module';

export interface AddonQbehaviourCertaintyOption {
  id: string;
  name: string;
  value: string;
  text: string;
  disabled: boolean;
}

declare module '@core/question/server' {
  interface CoreQuestionRecord {
    behaviourCertaintyOptions?: AddonQbehaviourCertaintyOption[];
    /** The value of the chosen one. */
    behaviourCertaintySelected?: string;
  }
}

/** Finds what the user may choose from, and what was chosen before. */
export function loadCertainty(question: CoreQuestionRecord): void {
  const element = parseMarkup(question.html);
  const inputs = Array.from(element.querySelectorAll<HTMLInputElement>('input[type="radio"][name$="-certainty"]'));

  question.behaviourCertaintyOptions = inputs.map(({ id, name, value, disabled }) => ({
    id,
    name,
    value,
    text: element.querySelector(`label[for="${CSS.escape(id)}"]`)?.textContent?.trim() ?? '',
    disabled,
  }));
  question.behaviourCertaintySelected = inputs.find(({ checked }) => checked)?.value;
}

/** Asks how certain the user is of the answer, which counts in the marks. */
@Component({
  selector: 'addon-qbehaviour-deferredcbm',
  imports: [CorePipesModule],
  templateUrl: 'deferredcbm.html',
  styles: `
    fieldset {
      margin-top: var(--space-4);
    }
  `,
})
export class AddonQbehaviourDeferredCBMComponent {
  @Input() question!: CoreQuestionRecord;
}
