import { Component } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreQuestionBaseComponent } from '@core/question/classes/base-question-component';
import { type CoreQuestionSelect, readSelect } from '@core/question/classes/question-select';
import { CoreQuestionComponentsModule } from '.@core/question/components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';

/** An item with the answers to choose from. */
export interface AddonQtypeMatchRow extends CoreQuestionSelect {
  /** Markup. */
  text: string;
}

declare module '@core/question/server' {
  interface CoreQuestionRecord {
    loaded?: boolean;
    rows?: AddonQtypeMatchRow[];
  }
}

/** A question that wants an answer to each of several items, out of the same few. */
@Component({
  selector: 'addon-qtype-match',
  imports: [CoreComponentsModule, CorePipesModule, CoreQuestionComponentsModule],
  templateUrl: 'match.html',
  styleUrl: 'match.scss',
})
export class AddonQtypeMatchComponent extends CoreQuestionBaseComponent {
  constructor() {
    super('AddonQtypeMatchComponent');
  }

  protected prepare(element: HTMLElement): boolean {
    const selects = Array.from(element.querySelectorAll<HTMLSelectElement>('.answer select'));
    this.question.rows = selects.map((select) => ({
      ...readSelect(element, select),
      text: select.closest('tr')?.querySelector('.text')?.innerHTML ?? '',
    }));
    this.question.loaded = selects.length > 0;

    return this.question.loaded;
  }

  /** Sites number the answers from 1, and some say 0 while none is chosen. */
  protected isEmpty({ selected }: AddonQtypeMatchRow): boolean {
    return !selected || selected === '0';
  }
}
