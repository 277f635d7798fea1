/*
 * Takes one file from the user's choice to the private files. It compares the size with the room
 * left, asks for confirmation and hands the file to the offline provider, which sends or keeps it.
 * The temporary file is cleared however this ends, and errors are shown here before they reach the
 * caller.
 */
import { Injectable, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import { CoreFileUploaderHelperProvider } from '@core/fileuploader/providers/helper';
import { CoreFileUploaderProvider } from '@providers/fileuploader';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import type { AddonFilesPrivateInfoRecord } from '../server';
import { AddonFilesOfflineProvider } from './offline';

/** Lets the user add private files. */
@Injectable({ providedIn: 'root' })
export class AddonFilesHelperProvider {
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly offline = inject(AddonFilesOfflineProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly uploader = inject(CoreFileUploaderProvider);
  private readonly uploaderHelper = inject(CoreFileUploaderHelperProvider);

  /**
   * Resolves when the site has the file, or when it is kept until the connection is back. Says itself what is wrong, and
   * rejects then or when the user changes their mind.
   */
  async uploadPrivateFile(
    filesInfo?: AddonFilesPrivateInfoRecord,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const toText = (bytes: number, decimals?: number): string => this.textUtils.bytesToSize(bytes, decimals);
    try {
      // `siteId` was fixed when the call began, so the file goes to that site even if the user
      // changes to another one while choosing.
      const site = await this.sites.getSite(siteId);
      const chosen = await this.uploaderHelper.chooseFile(-1, [], false, undefined, site);
      try {
        const size = await this.uploader.getFilesSize([chosen]);
        const quota = site.getInfo()?.userquota ?? 0;
        // With a quota of 409600 and 347136 in use, 62464 bytes are free. Use above the quota
        // counts as no room, not as a negative size. Without `filesInfo` nothing counts as used,
        // so only a file larger than the whole quota is stopped here.
        const free = Math.max(0, quota - (filesInfo?.filesize ?? 0));
        if (quota && size > free) {
          // Two sizes that are nearly the same must not read the same.
          const decimals = [1, 2, 3, 4, 5].find((count) => toText(size, count) !== toText(free, count));
          // `decimals` is the first count at which the two texts differ: if one decimal gives 61.0
          // KB for both, and two give 61.04 and 61.00, two are used. If five do not tell them
          // apart it stays undefined, and `bytesToSize` uses its default.
          throw new CoreError(
            this.translate.instant('addon.files.errorquota', {
              file: chosen.name,
              size: toText(size, decimals),
              free: toText(free, decimals),
            }),
          );
        }
        await this.uploaderHelper.confirmUploadFile(size);
        await this.offline.save({ filename: chosen.name! }, { files: [chosen], staysInForm: true }, siteId);
      } finally {
        // Runs only after `save` has settled, because the file must still be there while it is
        // being saved.
        this.uploader.clearTmpFiles([chosen]);
      }
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.fileuploader.errorwhileuploading', true);
      throw error;
    }
  }
}
