import { Injectable, inject } from '@angular/core';

import { CoreCanceledError, CoreFileErrorCode } from '@classes/errors';
import { FileSystemError } from '@platform/files/file-error';

import { CoreTranslateProvider } from '../translate';
import { toPlainText } from './html';
import { chooseLanguage } from './languages';

/** Errors of the platform whose own words help nobody. */
const TEXT_KEYS = new Map([
  ['diskfull', 'core.errordiskfull'],
  ['databaseerror', 'core.errordatabase'],
  ['scriptunreachable', 'core.networkerrormsg'],
]);

/** Their messages speak to developers. */
const PROGRAMMING_ERRORS = [TypeError, ReferenceError, RangeError, SyntaxError, FileSystemError];
/** How a device words the errors of its files. */
const DEVICE_ERROR = /^[A-Z_]+_ERR$/;

/** Knows what an error says to the user. */
@Injectable({ providedIn: 'root' })
export class CoreErrorTexts {
  private readonly translate = inject(CoreTranslateProvider);

  textOf(error: unknown): string | undefined {
    return toPlainText(chooseLanguage(this.markupOf(error) ?? '', this.translate.language)) || undefined;
  }

  /** With the links and the emphasis that a site has written. */
  markupOf(error: unknown): string | undefined {
    if (typeof error === 'string') {
      return error || undefined;
    }
    if (!error || typeof error !== 'object' || error instanceof CoreCanceledError) {
      return undefined;
    }
    const { code, message, errorcode, name } = error as Partial<Error> & { code?: unknown; errorcode?: string };
    // The databases of a device have no codes of ours, only their own words.
    const isFull =
      name === 'QuotaExceededError' ||
      code === CoreFileErrorCode.QuotaExceeded ||
      /\bdisk is full\b/.test(String(message));
    const key = TEXT_KEYS.get(isFull ? 'diskfull' : (errorcode ?? ''));
    if (key) {
      return this.translate.instant(key);
    }
    const isTechnical = PROGRAMMING_ERRORS.some((type) => error instanceof type) || DEVICE_ERROR.test(String(message));

    return !isTechnical && typeof message === 'string' ? message || undefined : undefined;
  }
}
