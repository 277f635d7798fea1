import { Injectable, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreNetworkError } from '@classes/errors';
import { type CoreDownloadStatus, hasStoredCopy } from '@core/constants';

import { FileOpener } from '@platform/plugins';
import { CoreFileProvider } from './file';
import { type CoreComponentId, type CoreDownloadProgress, CoreFilepoolProvider } from './filepool';
import { CoreSitesProvider } from './sites';
import { CoreTranslateProvider } from './translate';
import { CoreDomUtilsProvider } from './utils/dom';
import { CoreMimetypeUtilsProvider } from './utils/mimetype';

const NOTICE_MS = 8000;

/** Helps screens to download and open single files. */
@Injectable({ providedIn: 'root' })
export class CoreFileHelperProvider {
  /**
   * How long to wait for a silent site while somebody waits for a file, in milliseconds. Some sites take long to begin.
   */
  static patience = 30000;

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly file = inject(CoreFileProvider);
  private readonly fileOpener = inject(FileOpener);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** Whether there is a stored copy that can be used. */
  isStateDownloaded(state: CoreDownloadStatus): boolean {
    return hasStoredCopy(state);
  }

  /**
   * Opens a file of the site in another program, from its stored copy. Without a copy the file is downloaded first; the
   * caller has asked the user about that.
   *
   * @param mayOpen Throws when the user has done something else meanwhile.
   */
  async downloadAndOpenFile(
    file: CoreSiteFile,
    component?: string,
    componentId?: CoreComponentId,
    _state?: CoreDownloadStatus,
    onProgress?: (progress: CoreDownloadProgress) => void,
    siteId = this.sites.getCurrentSiteId(),
    mayOpen?: () => void,
  ): Promise<void> {
    const url = file.fileurl!;
    const { timemodified } = file;
    await this.download(file, component, componentId, siteId, onProgress);
    const record = await this.filepool.getFileRecordByUrl(siteId, url);
    const { path, mimetype } = record;
    mayOpen?.();
    if ((timemodified ?? 0) > (record.timemodified ?? 0)) {
      // A teacher who grades a submission has to know that this may be an older version.
      this.domUtils.showToast('core.olderfile', true, NOTICE_MS, '', false);
    }

    await this.openFile(path, file.mimetype ?? mimetype ?? undefined);
  }

  /** Waits for a download, but not for a silent site. The download then continues in the background. */
  private async download(
    { fileurl: url = '', timemodified, isexternalfile }: CoreSiteFile,
    component: string | undefined,
    componentId: CoreComponentId,
    siteId: string,
    onProgress?: (progress: CoreDownloadProgress) => void,
  ): Promise<void> {
    const waiting = new AbortController();
    const options = { timemodified, isexternalfile };
    let isSilent = false;
    const giveUp = async (): Promise<void> => {
      isSilent = true;
      // In the queue the download continues without anybody who waits for it.
      await this.filepool.addToQueueByUrl(siteId, url, component, componentId, options).catch(() => undefined);
      waiting.abort();
    };
    let silence = setTimeout(giveUp, CoreFileHelperProvider.patience);
    const hear = (progress: CoreDownloadProgress): void => {
      clearTimeout(silence);
      silence = setTimeout(giveUp, CoreFileHelperProvider.patience);
      onProgress?.(progress);
    };
    try {
      await this.filepool.downloadFile(siteId, url, component, componentId, {
        ...options,
        onProgress: hear,
        signal: waiting.signal,
      });
    } catch (error) {
      throw isSilent ? new CoreNetworkError(this.translate.instant('core.filecomeslater')) : error;
    } finally {
      clearTimeout(silence);
    }
  }

  /** Opens a file of the storage with the system's program for it, or in a new tab. */
  async openFile(path: string, mimetype?: string): Promise<void> {
    const entry = await this.file.getFile(path);
    const type = mimetype || this.mimetypeUtils.getMimetype(entry.name) || 'application/octet-stream';

    await this.fileOpener.open(entry.nativeURL, type);
  }
}
