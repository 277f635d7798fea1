import { Injectable, inject } from '@angular/core';
import type { FileEntry } from '@awesome-cordova-plugins/file/ngx';

import type { CoreAttachment } from '@classes/attachment';
import { CoreError } from '@classes/errors';
import type { CoreSite } from '@classes/site';
import { shortName } from '@platform/files/addresses';
import { File as DeviceFiles } from '@platform/plugins';
import { CoreAppProvider } from '@providers/app';
import { CoreDraftsProvider } from '@providers/drafts';
import { CoreFileProvider } from '@providers/file';
import { CoreFileChooser } from '@providers/file-chooser';
import { CoreFileUploaderProvider } from '@providers/fileuploader';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import type { CoreFileUploadResult } from '../server';
import { type CoreChosenFile, CoreFileSources } from './sources';

/** Shorter uploads are over before anybody has read how far they are. */
const PROGRESS_DELAY = 1000;

/** Lets the user choose files and sends them to the site. What the user cancels rejects with the cancellation value. */
@Injectable({ providedIn: 'root' })
export class CoreFileUploaderHelperProvider extends CoreFileChooser {
  private readonly app = inject(CoreAppProvider);
  private readonly deviceFiles = inject(DeviceFiles);
  private readonly drafts = inject(CoreDraftsProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly file = inject(CoreFileProvider);
  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly sources = inject(CoreFileSources);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly uploader = inject(CoreFileUploaderProvider);

  async chooseFile(
    maxSize: number,
    mimetypes: string[] = [],
    allowOffline = false,
    title?: string,
    site = this.sites.getCurrentSite(),
  ): Promise<CoreAttachment> {
    this.checkOnline(allowOffline);
    const sources = await this.sources.getAvailable(mimetypes);
    const source =
      sources.length > 1
        ? await this.domUtils.showChoice(
            title || this.translate.instant('core.fileuploader.addfiletext'),
            sources.map((value) => ({ text: this.translate.instant(value.title), icon: value.icon, value })),
          )
        : sources[0];
    const chosen = await source.choose(mimetypes);
    const loading = this.domUtils.showModalLoading();

    try {
      return await this.keepCopy(chosen, maxSize, mimetypes, site);
    } finally {
      loading.dismiss();
    }
  }

  /** @param maxSize In bytes, -1 for no limit. */
  async selectAndUploadFile(
    maxSize = -1,
    title?: string,
    mimetypes: string[] = [],
    siteId?: string,
  ): Promise<CoreFileUploadResult> {
    const site = await this.sites.getSite(siteId);
    const chosen = await this.chooseFile(maxSize, mimetypes, false, title, site);

    try {
      await this.confirmUploadFile(await this.uploader.getFilesSize([chosen]));
      const itemid = await this.uploadFiles([chosen], site.getId(), 0);

      return { itemid, filename: chosen.name! };
    } finally {
      this.uploader.clearTmpFiles([chosen]);
    }
  }

  /**
   * Asks before a large upload.
   *
   * @param size In bytes, -1 when it is not known.
   * @param confirmUnknown Asks too when the size is not known and the user may pay for it.
   * @param allowOffline Without a connection the files are kept and sent later.
   */
  async confirmUploadFile(size: number, confirmUnknown = false, allowOffline = false): Promise<void> {
    this.checkOnline(allowOffline);
    if (!this.app.isOnline()) {
      return;
    }
    if (size < 0) {
      if (confirmUnknown && this.app.isLimitedConnection()) {
        await this.domUtils.showConfirm(this.translate.instant('core.fileuploader.confirmuploadunknownsize'));
      }
    } else if (this.app.isLargeTransfer(size)) {
      await this.domUtils.showConfirm(
        this.translate.instant('core.fileuploader.confirmuploadfile', { size: this.textUtils.bytesToSize(size) }),
      );
    }
  }

  /** `CoreFileUploaderProvider.uploadFiles` for screens: the user sees how far it has come, and may cancel it. */
  async uploadFiles(
    files: CoreAttachment[],
    siteId = this.sites.getCurrentSiteId(),
    delay = PROGRESS_DELAY,
  ): Promise<number> {
    const progress = this.domUtils.showModalProgress(this.translate.instant('core.fileuploader.uploading'), delay);

    try {
      return await this.uploader.uploadFiles(files, siteId, {
        signal: progress.signal,
        onProgress: (loaded, total) =>
          progress.update(
            loaded / (total || 1),
            this.translate.instant('core.fileuploader.uploadingprogress', {
              loaded: this.textUtils.bytesToSize(loaded),
              total: this.textUtils.bytesToSize(total),
            }),
          ),
      });
    } finally {
      progress.dismiss();
    }
  }

  private checkOnline(allowOffline: boolean): void {
    if (!allowOffline && !this.app.isOnline()) {
      throw new CoreError(this.translate.instant('core.fileuploader.errormustbeonlinetoupload'));
    }
  }

  private async keepCopy(
    chosen: CoreChosenFile,
    maxSize: number,
    mimetypes: string[],
    site: CoreSite | undefined,
  ): Promise<CoreAttachment> {
    const folder = this.drafts.getFolderForChosen(site?.getId() ?? '');
    try {
      return await this.copyInto(folder, chosen, maxSize, mimetypes, site);
    } catch (error) {
      // A part of it would go on filling the device.
      await this.file.removeDir(folder).catch(() => undefined);
      throw error;
    }
  }

  private async copyInto(
    folder: string,
    chosen: CoreChosenFile,
    maxSize: number,
    mimetypes: string[],
    site: CoreSite | undefined,
  ): Promise<CoreAttachment> {
    const limits = [maxSize, site?.getInfo()?.usermaxuploadfilesize ?? 0].filter((bytes) => bytes > 0);

    // On a device `File` is the plugin's.
    if (!('url' in chosen)) {
      this.check(chosen.name, chosen.type, chosen.size, limits, mimetypes);

      return this.file.writeFile(`${folder}/${shortName(chosen.name)}`, chosen);
    }
    const entry = (await this.deviceFiles.resolveLocalFilesystemUrl(chosen.url)) as FileEntry;
    const { size, type } = await new Promise<{ size: number; type: string }>((resolve, reject) =>
      entry.file(resolve, reject),
    );
    // The pictures of some albums have numbers for names.
    const name = shortName(
      this.mimetypeUtils.completeFileName(
        chosen.name || entry.name,
        this.mimetypeUtils.getExtensionsOfMimetype(type)[0],
      ),
    );
    this.check(name, type, size, limits, mimetypes);
    const destination = await this.file.createDir(folder);
    await new Promise((resolve, reject) => entry.copyTo(destination, name, resolve, reject));
    this.uploader.clearTmpFiles([entry]);

    return this.file.getFile(`${folder}/${name}`);
  }

  private check(name: string, type: string, size: number, limits: number[], mimetypes: string[]): void {
    if (limits.length && size > Math.min(...limits)) {
      throw new CoreError(
        this.translate.instant('core.fileuploader.maxbytesfile', {
          $a: { file: name, size: this.textUtils.bytesToSize(Math.min(...limits)) },
        }),
      );
    }
    if (!this.mimetypeUtils.isAccepted(mimetypes, name, type)) {
      throw new CoreError(this.translate.instant('core.fileuploader.invalidfiletype', { $a: name }));
    }
  }
}
