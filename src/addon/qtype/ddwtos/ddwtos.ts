/*
 * Prepares a text with gaps and the tray of words that go into them, and links each gap to the
 * hidden field that holds its answer. prepare() works on the site's markup and notes the ids of
 * the fields; questionRendered() runs on the shown markup and finds the fields again by these ids.
 * The order of the ids therefore has to stay that of the gaps.
 */
import { Component } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreQuestionPlacing, numberOf } from '@core/question/classes/placing';
import { CoreQuestionPlacingComponent } from '@core/question/classes/placing-component';
import { CoreQuestionComponentsModule } from '.@core/question/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

declare module '@core/question/server' {
  interface CoreQuestionRecord {
    /** Markup of the words. */
    answers?: string;
  }
}

/** Sites give the styles of a word as text, "H&lt;sub&gt;2&lt;/sub&gt;O". Anything else that looks like markup is a word. */
function decodeStyles(html: string): string {
  // innerHTML gives a typed "<" as "&lt;", which is what is matched here. Only bare tags with a
  // matching end are turned back, so one with attributes stays text.
  return html.replace(/&lt;(b|em|i|s|strong|sub|sup|u)&gt;(.*?)&lt;\/\1&gt;/gi, '<$1>$2</$1>');
}

/** A text into whose gaps the user puts words. */
@Component({
  selector: 'addon-qtype-ddwtos',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, CoreQuestionComponentsModule],
  templateUrl: 'ddwtos.html',
})
export class AddonQtypeDdwtosComponent extends CoreQuestionPlacingComponent {
  private inputIds: string[] = [];

  constructor() {
    super('AddonQtypeDdwtosComponent');
  }

  protected prepare(element: HTMLElement): boolean {
    const words = element.querySelector('.answercontainer');
    const inputs = Array.from(element.querySelectorAll<HTMLInputElement>('input[type="hidden"]')).filter(
      ({ id, name }) => id && !name.includes('sequencecheck'),
    );
    this.inputIds = inputs.map(({ id }) => id);
    // The fields stand behind the text, where the form finds them.
    element.querySelector('.qtext')?.append(...inputs);
    words?.querySelectorAll('.draghome').forEach((home) => (home.innerHTML = decodeStyles(home.innerHTML)));
    this.question.readOnly = !!words?.classList.contains('readonly');
    // Taken after the styles were decoded, so that the shown words have them.
    this.question.answers = words?.outerHTML;
    this.question.loaded = false;

    return !!words;
  }

  protected questionRendered(): void {
    this.showResults(this.element);
    const tray = this.element.querySelector<HTMLElement>('.answercontainer')!;
    const gaps = Array.from(this.element.querySelectorAll<HTMLElement>('.drop'));

    new CoreQuestionPlacing(
      tray,
      Array.from(tray.querySelectorAll<HTMLElement>('.draghome')),
      gaps.map((element) => ({
        element,
        group: numberOf(element, 'group'),
        input: this.inputOf(this.inputIds[Number(numberOf(element, 'place')) - 1]),
      })),
      !!this.question.readOnly,
      (_, index) => this.translate.instant('core.question.gap', { $a: index + 1 }),
    );
  }
}
