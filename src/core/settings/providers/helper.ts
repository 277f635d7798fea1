import { Injectable, inject } from '@angular/core';

import { CoreNetworkError } from '@classes/errors';
import { CoreAppProvider } from '@providers/app';
import { CoreAppearanceProvider, type CoreColorScheme } from '@providers/appearance';
import { CoreCronDelegate } from '@providers/cron';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

/** Applies settings to every screen at once, which whoever calls it stores, and synchronises accounts by hand. */
@Injectable({ providedIn: 'root' })
export class CoreSettingsHelper {
  private readonly app = inject(CoreAppProvider);
  private readonly appearance = inject(CoreAppearanceProvider);
  private readonly cron = inject(CoreCronDelegate);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  /** Those that run, by account. They outlive the page that has started them. */
  private readonly synchronizations = new Map<string, Promise<void>>();

  /**
   * Sends what waits for the site of an account, now.
   *
   * @param syncOnlyOnWifi The user has limited that to Wi-Fi, and is asked before mobile data is used.
   */
  synchronizeSite(syncOnlyOnWifi: boolean, siteId: string): Promise<void> {
    const running =
      this.synchronizations.get(siteId) ??
      this.send(syncOnlyOnWifi, siteId).finally(() => this.synchronizations.delete(siteId));
    this.synchronizations.set(siteId, running);

    return running;
  }

  /** Nothing while the account is not being synchronised. */
  getSiteSyncPromise(siteId: string): Promise<void> | undefined {
    return this.synchronizations.get(siteId);
  }

  /** @param fontSize In percent of the normal size. */
  setFontSize(fontSize: string): void {
    this.appearance.setFontSize(Number(fontSize));
  }

  setColorScheme(scheme: CoreColorScheme): void {
    this.appearance.setColorScheme(scheme);
  }

  private async send(syncOnlyOnWifi: boolean, siteId: string): Promise<void> {
    if (!this.app.isOnline()) {
      throw new CoreNetworkError(this.translate.instant('core.networkerrormsg'));
    }
    if (syncOnlyOnWifi && this.app.isLimitedConnection()) {
      await this.domUtils.showConfirm(
        this.translate.instant('core.settings.confirmmobiledata'),
        undefined,
        this.translate.instant('core.settings.synchronizenow'),
      );
    }
    await this.cron.forceSyncExecution(siteId);
  }
}
