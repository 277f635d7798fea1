import { NgTemplateOutlet } from '@angular/common';
import { Component } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreQuestionBaseComponent } from '@core/question/classes/base-question-component';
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
export class AddonQtypeCalculatedComponent extends CoreQuestionBaseComponent {
  constructor() {
    super('AddonQtypeCalculatedComponent');
  }

  protected prepare(element: HTMLElement): boolean {
    const { question } = this;
    const input = element.querySelector('.answer input[type="text"]');
    const select = element.querySelector<HTMLSelectElement>('.answer select');
    const radios = Array.from(element.querySelectorAll<HTMLInputElement>('.answer input[type="radio"]'));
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
