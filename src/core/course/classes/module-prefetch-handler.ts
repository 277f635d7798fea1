import { inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreCanceledError } from '@classes/errors';
import type { CoreSiteWSPreSets } from '@classes/site';
import { type CoreDownloadProgress, CoreFilepoolProvider } from '@providers/filepool';
import { nameInUrl } from '@providers/filepool/identity';
import { CorePluginFileDelegate } from '@providers/plugin-file-delegate';
import { CoreSitesProvider } from '@providers/sites';

import { CoreCourseProvider, ONLY_FROM_SITE } from '../providers/course';
import type { CoreCourseDownloadSize, CoreCourseModulePrefetchHandler } from '../providers/module-prefetch-delegate';
import type { CoreCourseModuleRecord } from '../server';

export interface CoreCourseDownloadOptions {
  siteId: string;
  /** The module is downloaded alone, not with its section. */
  single?: boolean;
  /** Downloads everything, not only what the user is about to see. */
  prefetch?: boolean;
  /** The folder for the content's files; the file pool's own when unset. */
  dirPath?: string;
  /** For every read of a download: an old answer must not pass for what the site has now. */
  preSets: CoreSiteWSPreSets;
}

/** Does the part of a download that only the activity knows. A text that it gives is kept with the package. */
export type CoreCourseDownloadFunction = (
  module: CoreCourseModuleRecord,
  courseId: number,
  options: CoreCourseDownloadOptions,
) => Promise<unknown>;

/**
 * Makes the activities of one type usable offline. The files of a module are downloaded by themselves; a feature
 * extends this class and reads in `downloadContent` what its screens read, so that the answers are stored:
 *
 *     class AddonModPagePrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
 *       readonly name = 'AddonModPage';
 *       readonly modName = 'page';
 *       readonly component = AddonModPageProvider.COMPONENT;
 *       private readonly page = inject(AddonModPageProvider);
 *
 *       protected override async downloadContent(module, courseId, { preSets, siteId }) {
 *         await this.page.getPage(module.id, siteId, preSets);
 *       }
 *     }
 */
export abstract class CoreCourseModuleBasePrefetchHandler implements CoreCourseModulePrefetchHandler {
  abstract readonly name: string;
  abstract readonly modName: string;
  abstract readonly component: string;
  readonly isResource: boolean = false;
  readonly updatesNames?: RegExp;

  protected readonly courseProvider = inject(CoreCourseProvider);
  protected readonly filepoolProvider = inject(CoreFilepoolProvider);
  protected readonly pluginFileDelegate = inject(CorePluginFileDelegate);
  protected readonly sitesProvider = inject(CoreSitesProvider);

  private readonly progress = new Map<number, CoreDownloadProgress>();

  isEnabled(): boolean | Promise<boolean> {
    return true;
  }

  download(module: CoreCourseModuleRecord, courseId: number, dirPath?: string): Promise<void> {
    return this.prefetchPackage(module, courseId, true, this.downloadModule.bind(this), undefined, false, dirPath);
  }

  prefetch(module: CoreCourseModuleRecord, courseId: number, single = false, dirPath?: string): Promise<void> {
    return this.prefetchPackage(module, courseId, single, this.downloadModule.bind(this), undefined, true, dirPath);
  }

  /** Marks stale what the activity's screens read. */
  async invalidateContent(moduleId: number, _courseId: number): Promise<void> {
    await this.courseProvider.invalidateModule(moduleId);
  }

  async loadContents(module: CoreCourseModuleRecord, courseId: number, ignoreCache = false): Promise<void> {
    if (this.isResource) {
      await this.courseProvider.loadModuleContents(module, courseId, undefined, false, ignoreCache);
    }
  }

  /** The module's files: its contents, and what its description shows. */
  async getFiles(module: CoreCourseModuleRecord, courseId: number, ignoreCache = false): Promise<CoreSiteFile[]> {
    await this.loadContents(module, courseId, ignoreCache);

    return [
      ...(module.contents ?? []).filter(({ type, fileurl }) => type === 'file' && fileurl),
      ...this.getEmbeddedFiles(module.description),
    ];
  }

  async getDownloadSize(module: CoreCourseModuleRecord, courseId: number): Promise<CoreCourseDownloadSize> {
    return this.pluginFileDelegate.getFilesSize(await this.getFiles(module, courseId));
  }

  getProgress(moduleId: number): CoreDownloadProgress | undefined {
    return this.progress.get(moduleId);
  }

  /** Reads what the activity's screens read, with the given pre-sets, so that it is there offline. */
  protected async downloadContent(
    _module: CoreCourseModuleRecord,
    _courseId: number,
    _options: CoreCourseDownloadOptions,
  ): Promise<unknown> {
    return undefined;
  }

  protected async downloadModule(
    module: CoreCourseModuleRecord,
    courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<unknown> {
    const extra = await this.downloadContent(module, courseId, options);
    await this.downloadFiles(module, await this.getFiles(module, courseId, true), options);

    return extra;
  }

  /** Stores files under the module's name, so that they count as its own and go with it. */
  protected async downloadFiles(
    module: CoreCourseModuleRecord,
    files: CoreSiteFile[],
    { siteId, dirPath }: CoreCourseDownloadOptions,
  ): Promise<void> {
    if (files.length) {
      await this.filepoolProvider.downloadFiles(siteId, files, this.component, module.id, {
        dirPath,
        onProgress: (progress) => this.progress.set(module.id, progress),
      });
    }
  }

  /** The site's files that a text shows or links to. */
  protected getEmbeddedFiles(html = ''): CoreSiteFile[] {
    const site = this.sitesProvider.getCurrentSite();
    const urls = Array.from(html.matchAll(/\b(?:src|href|poster)\s*=\s*(["'])(.*?)\1/gi), ([, , url]) =>
      url.replace(/&amp;/g, '&'),
    );

    return [...new Set(urls)]
      .filter((url) => url.includes('/pluginfile/') && site?.containsUrl(url))
      .map((fileurl) => ({ fileurl, filename: nameInUrl(fileurl) }));
  }

  /** Downloads the module as one package, whose status is that of the module. */
  protected async prefetchPackage(
    module: CoreCourseModuleRecord,
    courseId: number,
    single: boolean,
    downloadFunction: CoreCourseDownloadFunction,
    siteId = this.sitesProvider.getCurrentSiteId(),
    prefetch = false,
    dirPath?: string,
  ): Promise<void> {
    const session = this.sitesProvider.getCurrentSiteId();

    try {
      await this.filepoolProvider.downloadPackage(siteId, this.component, module.id, async () => {
        const extra = await downloadFunction(module, courseId, {
          siteId,
          single,
          prefetch,
          dirPath,
          preSets: ONLY_FROM_SITE,
        });
        if (session !== this.sitesProvider.getCurrentSiteId()) {
          // Something may be missing that the other account can't see.
          throw new CoreCanceledError();
        }

        return extra;
      });
    } finally {
      this.progress.delete(module.id);
    }
  }
}
