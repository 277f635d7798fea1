import { Injectable, inject } from '@angular/core';

import { CoreConfigConstants } from '@configconstants';

import { CoreConfigProvider } from './config';
import { CoreLoggerProvider } from './logger';
import { CoreTranslateProvider } from './translate';
import { loadDateNames } from './utils/date-names';

const SETTING = 'current_language';
const RIGHT_TO_LEFT = /^(ar|dv|fa|he|ku|ps|sd|ug|ur|yi)\b/;

type LanguageFile = (code: string) => Promise<Record<string, string>>;

/** Reads the packaged texts of a language. */
export function createTranslateLoader(): LanguageFile {
  return async (code) => {
    const response = await fetch(`./assets/lang/${encodeURIComponent(code)}.json`);
    if (!response.ok) {
      throw new Error(`There are no texts in "${code}"`);
    }

    return response.json();
  };
}

/** Keeps the language in which the application shows its texts. */
@Injectable({ providedIn: 'root' })
export class CoreLangProvider {
  private readonly config = inject(CoreConfigProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreLangProvider');
  private readonly load = createTranslateLoader();
  private readonly texts = new Map<string, Promise<Record<string, string>>>();
  private current = CoreConfigConstants.default_lang;
  /** Changes are numbered, since the texts of an earlier one may arrive later. */
  private lastChange = 0;
  private lastInUse = 0;

  /**
   * Makes texts available before anything is shown. The chosen language stands in the database, which may take a moment
   * or be out of reach, so the first texts are in the language of the device.
   */
  async start(): Promise<void> {
    await this.use(this.deviceLanguage()).catch((error) => {
      this.logger.warn('Falling back to the default language', error);

      return this.use(CoreConfigConstants.default_lang);
    });

    const change = ++this.lastChange;
    void this.config
      .get<string>(SETTING, this.current)
      .then((code) => (code === this.current ? undefined : this.use(code, change)))
      .catch((error) => this.logger.warn('The chosen language could not be used', error));
  }

  async getCurrentLanguage(): Promise<string> {
    return this.current;
  }

  /**
   * Changes the language. The caller tells the screens with `CoreEventsProvider.LANGUAGE_CHANGED`, with the code as its
   * data.
   */
  async changeCurrentLanguage(code: string): Promise<void> {
    if (await this.use(code)) {
      await this.config.set(SETTING, code);
    }
  }

  /** Resolves with whether the language is in use: the user may have chosen another one meanwhile. */
  private async use(code: string, change = ++this.lastChange): Promise<boolean> {
    const [texts, fallback] = await Promise.all([
      this.getTexts(code),
      // It is only there for what the language lacks.
      this.getTexts(CoreConfigConstants.default_lang).catch(() => ({})),
      loadDateNames(code),
    ]);
    if (change < this.lastInUse) {
      return false;
    }

    this.lastInUse = change;
    this.current = code;
    this.translate.use(texts, fallback, code);
    document.documentElement.lang = code;
    document.documentElement.dir = RIGHT_TO_LEFT.test(code) ? 'rtl' : 'ltr';

    return true;
  }

  private getTexts(code: string): Promise<Record<string, string>> {
    const texts = this.texts.get(code) ?? this.load(code);
    this.texts.set(code, texts);
    texts.catch(() => this.texts.delete(code));

    return texts;
  }

  private deviceLanguage(): string {
    const offered = Object.keys(CoreConfigConstants.languages);

    for (const wanted of navigator.languages ?? [navigator.language]) {
      const code = wanted.toLowerCase();
      const match =
        offered.find((language) => language === code) ?? offered.find((language) => language === code.slice(0, 2));
      if (match) {
        return match;
      }
    }

    return CoreConfigConstants.default_lang;
  }
}
