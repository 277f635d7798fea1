import { Injectable, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreError } from '@classes/errors';

import { CoreAppProvider } from './app';
import { CoreFileHelperProvider } from './file-helper';
import { CoreFilepoolProvider } from './filepool';
import { CorePluginFileDelegate } from './plugin-file-delegate';
import type { CoreMediaOwner } from './site-media';
import { CoreSitesProvider } from './sites';
import { CoreTranslateProvider } from './translate';
import { CoreDomUtilsProvider } from './utils/dom';

/** Opens files of a site with whatever the system has for them. */
@Injectable({ providedIn: 'root' })
export class CoreSiteFileOpener {
  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly fileHelper = inject(CoreFileHelperProvider);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly pluginFiles = inject(CorePluginFileDelegate);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /**
   * Opens the stored copy; without one the user is asked before a large download.
   *
   * @param isShown Whoever calls shows that something is going on.
   */
  async open(
    file: CoreSiteFile,
    { siteId, component, componentId }: CoreMediaOwner = {},
    isShown = false,
  ): Promise<void> {
    const site = await this.sites.getSite(siteId ?? undefined);
    const url = file.fileurl!;
    if (!site.canDownloadFiles()) {
      return site.openInBrowserWithAutoLoginIfSameSite(url);
    }

    // A newer one may be on its way, which takes as long as there is no connection.
    const isStored = await this.filepool.getInternalUrlByUrl(site.getId(), url).then(
      () => true,
      () => false,
    );
    if (!isStored) {
      await this.confirmDownload(file, site.getId());
    }

    const loading = isShown ? undefined : this.domUtils.showModalLoading();
    try {
      await this.fileHelper.downloadAndOpenFile(
        file,
        component ?? undefined,
        componentId ?? undefined,
        undefined,
        undefined,
        site.getId(),
        loading?.throwIfAbandoned,
      );
    } finally {
      loading?.dismiss();
    }
  }

  /** Rejects when there is no connection, or when the user declines a large download. */
  async confirmDownload(file: CoreSiteFile, siteId: string): Promise<void> {
    if (!this.app.isOnline()) {
      throw new CoreError(this.translate.instant('core.networkerrormsg'));
    }
    await this.domUtils.confirmDownloadSize({ size: await this.pluginFiles.getFileSize(file, siteId), total: true });
  }
}
