/*
 * Reduces a text with several languages to one, according to the app's current language.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreFilterHandler } from '@providers/filter/delegate';
import { CoreTranslateProvider } from '@providers/translate';
import { chooseLanguage } from '@providers/utils/languages';

/** Of the same words in several languages, only one is shown. */
@Injectable({ providedIn: 'root' })
export class CoreFilterMultilangHandler implements CoreFilterHandler {
  readonly name = 'multilang';
  readonly isAlwaysOn = true;

  private readonly translate = inject(CoreTranslateProvider);

  /**
   * A quick search for the word, not a parse: a text that merely mentions "multilang" also goes on
   * to `filter`.
   */
  appliesTo(text: string): boolean {
    return text.includes('multilang');
  }

  filter(text: string): string {
    // The language is read at each call, so a change of language counts from the next text on.
    return chooseLanguage(text, this.translate.language);
  }
}
