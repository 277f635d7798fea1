import { Component, ElementRef, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreQuestionBaseComponent } from '@core/question/classes/base-question-component';
import { asMark, resultOfField } from '@core/question/classes/result';
import { CoreQuestionComponentsModule } from '.@core/question/components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';

export interface AddonQtypeMultichoiceOption {
  text: string;
  /** Markup. */
  feedback: string;
  /** 1 or 0 when the option is marked. */
  isCorrect?: number;
  disabled: boolean;
  /** Where several may be chosen, each has a field of its own. */
  name: string;
  checked?: boolean;
  value: string;
}

declare module '@core/question/server' {
  interface CoreQuestionRecord {
    prompt?: string;
    multi?: boolean;
    options?: AddonQtypeMultichoiceOption[];
    optionsName?: string;
    /** The value of the chosen option. */
    singleChoiceModel?: string;
    /** The choice can't be changed any more. */
    disabled?: boolean;
  }
}

/** A question with answers to choose from. */
@Component({
  selector: 'addon-qtype-multichoice',
  imports: [CoreComponentsModule, CorePipesModule, CoreQuestionComponentsModule],
  templateUrl: 'multichoice.html',
})
export class AddonQtypeMultichoiceComponent extends CoreQuestionBaseComponent {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    super('AddonQtypeMultichoiceComponent');
  }

  clear(): void {
    this.question.singleChoiceModel = '';
    // The next tap may come before the screen is drawn again.
    this.element.querySelectorAll<HTMLInputElement>('[type="radio"]').forEach((choice) => (choice.checked = false));
  }

  protected prepare(element: HTMLElement): boolean {
    const { question } = this;
    const inputs = Array.from(
      element.querySelectorAll<HTMLInputElement>('.answer input:is([type="radio"], [type="checkbox"])'),
    );
    question.prompt = element.querySelector('.prompt')?.textContent?.trim() ?? '';
    question.multi = inputs[0]?.type === 'checkbox';
    question.options = inputs.map((input) => {
      const row = input.parentElement!;

      return {
        text: element.querySelector(`label[for="${CSS.escape(input.id)}"]`)?.innerHTML ?? '',
        feedback: row.querySelector('.specificfeedback')?.innerHTML ?? '',
        isCorrect: asMark(resultOfField(input)),
        disabled: input.disabled,
        name: input.name,
        checked: input.checked,
        value: input.value,
      };
    });
    question.optionsName = inputs[0]?.name;
    question.singleChoiceModel = question.options.find(({ checked }) => checked)?.value ?? '';
    question.disabled = inputs.every(({ disabled }) => disabled);

    return inputs.length > 0;
  }
}
