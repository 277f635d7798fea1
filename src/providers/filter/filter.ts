import { Injectable, inject } from '@angular/core';

import { CoreLoggerProvider } from '../logger';
import { CoreTranslateProvider } from '../translate';
import { toPlainText } from '../utils/html';
import { chooseLanguage } from '../utils/languages';
import { CoreTextUtilsProvider } from '../utils/text';
import { CoreFilterDelegate, type CoreFilterOptions, isWanted } from './delegate';

/** Formats texts of a site with given filters. */
@Injectable({ providedIn: 'root' })
export class CoreFilterProvider {
  private readonly delegate = inject(CoreFilterDelegate);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreFilterProvider');
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** @param filters Names of the filters to apply. */
  async formatText(
    text: string | null | undefined,
    options: CoreFilterOptions = {},
    filters: string[] = [],
    _siteId?: string,
  ): Promise<string> {
    let result = text ?? '';

    for (const name of filters) {
      const handler = this.delegate.getEnabledHandler(name);
      try {
        if (handler && isWanted(handler, options)) {
          result = (await handler.filter?.(result, options)) ?? result;
        }
      } catch (error) {
        // The user still has to see the text.
        this.logger.warn(`The filter "${name}" failed`, error);
      }
    }

    return options.clean ? this.toPlainText(result, options.singleLine) : result;
  }

  /**
   * What a text of any site says, in plain words and one language: for titles, choices, spoken names, notifications and
   * whatever else can't show markup. It waits for nothing, and works where no site is open.
   *
   * @param singleLine False keeps the lines, such as for a text that is copied.
   */
  plain(text: string | null | undefined, singleLine = true): string {
    const plain = toPlainText(chooseLanguage(text ?? '', this.translate.language));

    return singleLine ? plain.replace(/\s+/g, ' ').trim() : plain;
  }

  /** The same accounts with the plain names of their sites. */
  formatSiteNames<T extends { siteName: string }>(accounts: T[]): T[] {
    return accounts.map((account) => ({ ...account, siteName: this.plain(account.siteName) }));
  }

  private toPlainText(html: string, singleLine = false): string {
    const text = this.textUtils.decodeHTMLEntities(this.textUtils.cleanTags(html));

    return singleLine ? text.replace(/\s+/g, ' ').trim() : text;
  }
}
