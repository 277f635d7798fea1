/*
 * Finds out the language of the user for callers of the globalization plugin and refuses the
 * plugin's formatting and parsing. `getPreferredLanguage()` goes through `getLocaleName()` to
 * `getCurrentlocale()`, which prefers the desktop shell to the browser. Failures reach callers of
 * the plugin's methods as rejected promises that carry a `GlobalizationErrorMock`.
 */
import { Injectable, inject } from '@angular/core';

import { desktopShell } from '@platform/environment';
import { Globalization } from '@platform/plugins';
import { CoreAppProvider } from '@providers/app';

export class GlobalizationErrorMock {
  static readonly UNKNOWN_ERROR = 0;
  static readonly FORMATTING_ERROR = 1;
  static readonly PARSING_ERROR = 2;
  static readonly PATTERN_ERROR = 3;

  constructor(
    readonly code: number,
    readonly message: string,
  ) {}
}

/**
 * Makes a new rejection for each call instead of throwing, so callers can handle it with `catch`.
 */
function notSupported(): Promise<never> {
  return Promise.reject(new GlobalizationErrorMock(GlobalizationErrorMock.UNKNOWN_ERROR, 'Not supported.'));
}

/** Tells the locale of the desktop shell or of the web view. Dates and numbers are formatted elsewhere. */
@Injectable()
export class GlobalizationMock extends Globalization {
  private readonly app = inject(CoreAppProvider);

  getCurrentlocale(): string {
    const { userLanguage, language } = navigator as Navigator & { userLanguage?: string };
    const own = userLanguage || language;

    // A shell without a locale falls through to `own`, and so does an error, such as that of a
    // shell that isn't there.
    try {
      return (this.app.isDesktop() && desktopShell()!.locale) || own;
    } catch {
      return own;
    }
  }

  override async getLocaleName(): Promise<{ value: string }> {
    const value = this.getCurrentlocale();
    if (!value) {
      // Inside an async method this becomes a rejection.
      throw new GlobalizationErrorMock(GlobalizationErrorMock.UNKNOWN_ERROR, 'Cannot get language');
    }

    return { value };
  }

  override getPreferredLanguage(): Promise<{ value: string }> {
    return this.getLocaleName();
  }

  override dateToString = notSupported;
  override getCurrencyPattern = notSupported;
  override getDateNames = notSupported;
  override getDatePattern = notSupported;
  override getFirstDayOfWeek = notSupported;
  override getNumberPattern = notSupported;
  override isDayLightSavingsTime = notSupported;
  override numberToString = notSupported;
  override stringToDate = notSupported;
  override stringToNumber = notSupported;
}
