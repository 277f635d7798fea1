import { Injectable, inject } from '@angular/core';

import { CoreCanceledError } from '@classes/errors';

import { CoreTranslateProvider } from '../translate';

/** Errors of the platform whose own words help nobody. */
const TEXT_KEYS: Record<string, string> = {
  diskfull: 'core.errordiskfull',
  databaseerror: 'core.errordatabase',
};

/** Their messages speak to developers. */
const PROGRAMMING_ERRORS = [TypeError, ReferenceError, RangeError, SyntaxError];

/** Knows what an error says to the user. */
@Injectable({ providedIn: 'root' })
export class CoreErrorTexts {
  private readonly translate = inject(CoreTranslateProvider);

  textOf(error: unknown): string | undefined {
    if (typeof error === 'string') {
      return error || undefined;
    }
    if (!error || typeof error !== 'object' || error instanceof CoreCanceledError) {
      return undefined;
    }
    const { message, errorcode } = error as { message?: unknown; errorcode?: string };
    if (PROGRAMMING_ERRORS.some((type) => error instanceof type)) {
      return undefined;
    }
    // The databases of a device have no codes of ours, only their own words.
    const isFull = (error as Error).name === 'QuotaExceededError' || /\bdisk is full\b/.test(String(message));
    const key = TEXT_KEYS[isFull ? 'diskfull' : (errorcode ?? '')];

    return key ? this.translate.instant(key) : typeof message === 'string' && message ? message : undefined;
  }
}
