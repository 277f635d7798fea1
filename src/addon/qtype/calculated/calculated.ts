import { NgTemplateOutlet } from '@angular/common';
import { Component } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreQuestionFieldsInTextComponent } from '@core/question/classes/fields-in-text-component';
import { readInput } from '@core/question/classes/question-input';
import { type CoreQuestionSelect, readSelect } from '@core/question/classes/question-select';
import { CoreQuestionComponentsModule } from '.@core/question/components/components.module';
import type {} from '../multichoice/multichoice';
import { CorePipesModule } from '.@pipes/pipes.module';

declare module '@core/question/server' {
  interface CoreQuestionRecord {
    /** Units to choose from a list. */
    select?: CoreQuestionSelect;
    selectFirst?: boolean;
    /** `options` are units beside one another, and stand before the answer. */
    optionsFirst?: boolean;
    /** The value of the chosen one. */
    unit?: string;
  }
}

/** A question that is answered with a number, which may have a unit. */
@Component({
  selector: 'addon-qtype-calculated',
  imports: [CoreComponentsModule, CorePipesModule, CoreQuestionComponentsModule, NgTemplateOutlet],
  templateUrl: 'calculated.html',
  styleUrl: 'calculated.scss',
})
export class AddonQtypeCalculatedComponent extends CoreQuestionFieldsInTextComponent {
  constructor() {
    super('AddonQtypeCalculatedComponent');
  }

  protected override prepare(element: HTMLElement): boolean {
    const { question } = this;
    const input = element.querySelector('.answer input[type="text"]');
    // Units that stand in the text are shown with it, as the box is.
    const below = (field: Element): boolean => !field.closest('.qtext');
    const select = Array.from(element.querySelectorAll<HTMLSelectElement>('.answer select')).find(below);
    const radios = Array.from(element.querySelectorAll<HTMLInputElement>('.answer input[type="radio"]')).filter(below);
    const isBefore = (unit?: Element | null): boolean =>
      !!unit && !!input && !!(unit.compareDocumentPosition(input) & Node.DOCUMENT_POSITION_FOLLOWING);

    question.input = readInput(element);
    question.select = select ? readSelect(element, select) : undefined;
    question.selectFirst = isBefore(select);
    question.options = radios.map(({ id, name, value, disabled }) => ({
      text: element.querySelector(`label[for="${CSS.escape(id)}"]`)?.textContent?.trim() ?? '',
      feedback: '',
      name,
      value,
      disabled,
    }));
    question.optionsName = radios[0]?.name;
    question.optionsFirst = isBefore(radios[0]);
    question.unit = radios.find(({ checked }) => checked)?.value ?? '';

    return !!question.input;
  }
}
