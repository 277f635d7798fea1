import { Injectable, inject } from '@angular/core';

import { CoreLoggerProvider } from '../logger';
import { CoreTextUtilsProvider } from '../utils/text';
import { CoreFilterDelegate, type CoreFilterOptions, isWanted } from './delegate';

/** Formats texts of a site with given filters. */
@Injectable({ providedIn: 'root' })
export class CoreFilterProvider {
  private readonly delegate = inject(CoreFilterDelegate);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreFilterProvider');
  private readonly textUtils = inject(CoreTextUtilsProvider);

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
   * The name of a site as plain text in the current language. It stands in lists of accounts, where no site is open that
   * could say which filters are on.
   */
  async formatSiteName(name: string | null | undefined): Promise<string> {
    const handler = this.delegate.getHandler('multilang');

    return this.toPlainText((await handler?.filter?.(name ?? '', {})) ?? name ?? '', true);
  }

  /** The same accounts with such names. */
  formatSiteNames<T extends { siteName: string }>(accounts: T[]): Promise<T[]> {
    return Promise.all(
      accounts.map(async (account) => ({ ...account, siteName: await this.formatSiteName(account.siteName) })),
    );
  }

  private toPlainText(html: string, singleLine = false): string {
    const text = this.textUtils.decodeHTMLEntities(this.textUtils.cleanTags(html));

    return singleLine ? text.replace(/\s+/g, ' ').trim() : text;
  }
}
