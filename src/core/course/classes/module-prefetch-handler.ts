import { inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreSite, type CoreSiteWSPreSets } from '@classes/site';
import { CoreConstants } from '@core/constants';
import { type CoreDownloadProgress, CoreFilepoolProvider } from '@providers/filepool';
import { CorePluginFileDelegate } from '@providers/plugin-file-delegate';
import { CoreSitesProvider } from '@providers/sites';

import { CoreCourseProvider, ONLY_FROM_SITE } from '../providers/course';
import type { CoreCourseDownloadSize, CoreCourseModulePrefetchHandler } from '../providers/module-prefetch-delegate';
import type { CoreCourseModuleRecord } from '../server';
import { embeddedFiles } from './embedded-files';
import { answersOf } from './module-answers';

export interface CoreCourseDownloadOptions {
  /** The account that the module is downloaded for. The user may be on another one by now. */
  siteId: string;
  /** The module is downloaded alone, not with its section. */
  single?: boolean;
  /** Downloads everything, not only what the user is about to see. */
  prefetch?: boolean;
  /** The folder for the content's files; the file pool's own when unset. */
  dirPath?: string;
  /** For every read during the download, so that no old answer is stored as the current one. */
  preSets: CoreSiteWSPreSets;
  /** The user has deleted what is being downloaded. */
  signal?: AbortSignal;
}

/** The texts and files of an activity, without its description and the files that the course lists. */
export interface CoreCourseActivityContent {
  /** Texts with markup. The pictures and packages in them are found automatically. */
  texts?: (string | undefined)[];
  files?: CoreSiteFile[];
}

/** For reading in `downloadContent` what `readContent` has read a moment ago. */
export const JUST_READ: CoreSiteWSPreSets = { lastKnown: true };

/** The part of a download that only the activity knows. If it resolves with a text, that is stored with the package. */
export type CoreCourseDownloadFunction = (
  module: CoreCourseModuleRecord,
  courseId: number,
  options: CoreCourseDownloadOptions,
) => Promise<unknown>;

/**
 * Makes the activities of one type usable offline. The files of a module are downloaded by themselves; a feature
 * extends this class and reads in `readContent` what the activity consists of, so that the answers are stored:
 *
 *     class AddonModPagePrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
 *       readonly name = 'AddonModPage';
 *       readonly modName = 'page';
 *       readonly component = AddonModPageProvider.COMPONENT;
 *       private readonly page = inject(AddonModPageProvider);
 *
 *       protected override async readContent(module, courseId, { preSets, siteId }) {
 *         return { texts: [(await this.page.getPage(module.id, siteId, preSets)).content] };
 *       }
 *     }
 *
 * What further screens need is read in `downloadContent`.
 *
 * Every operation says which account it is for.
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

  /** By site and module. */
  private readonly progress = new Map<string, CoreDownloadProgress>();

  isEnabled(): boolean | Promise<boolean> {
    return true;
  }

  download(
    module: CoreCourseModuleRecord,
    courseId: number,
    dirPath: string | undefined,
    siteId: string,
  ): Promise<void> {
    return this.prefetchPackage(module, courseId, true, this.downloadModule.bind(this), siteId, false, dirPath);
  }

  prefetch(
    module: CoreCourseModuleRecord,
    courseId: number,
    single: boolean,
    dirPath: string | undefined,
    siteId: string,
  ): Promise<void> {
    return this.prefetchPackage(module, courseId, single, this.downloadModule.bind(this), siteId, true, dirPath);
  }

  /** Marks stale what the activity's screens read. */
  async invalidateContent(moduleId: number, _courseId: number, siteId: string): Promise<void> {
    await this.courseProvider.invalidateModule(moduleId, siteId);
  }

  async loadContents(
    module: CoreCourseModuleRecord,
    courseId: number,
    ignoreCache: boolean,
    siteId: string,
  ): Promise<void> {
    if (this.isResource) {
      await this.courseProvider.loadModuleContents(module, courseId, undefined, false, ignoreCache, siteId);
    }
  }

  /** The module's files: its contents, and what its description shows. */
  async getFiles(
    module: CoreCourseModuleRecord,
    courseId: number,
    ignoreCache: boolean,
    siteId: string,
  ): Promise<CoreSiteFile[]> {
    await this.loadContents(module, courseId, ignoreCache, siteId);

    return [
      ...(module.contents ?? []).filter(({ type, fileurl }) => type === 'file' && fileurl),
      ...(await this.getEmbeddedFiles(module.description, siteId)),
    ];
  }

  async getDownloadSize(
    module: CoreCourseModuleRecord,
    courseId: number,
    siteId: string,
  ): Promise<CoreCourseDownloadSize> {
    const files = await Promise.all([
      this.getFiles(module, courseId, false, siteId),
      // An error here is ignored, because the download will meet it again and report it.
      this.getLargeFiles(module, courseId, siteId).catch(() => []),
    ]);

    return this.pluginFileDelegate.getFilesSize(files.flat(), siteId);
  }

  /** Gives the progress of a download, from its beginning on. */
  getProgress(moduleId: number, siteId: string): CoreDownloadProgress | undefined {
    return this.progress.get(`${siteId}:${moduleId}`);
  }

  /**
   * Gives the texts and files of the activity, read with the given pre-sets. It is also called to find out the size
   * before the user agrees to a download, so it should need few requests and change nothing.
   */
  protected async readContent(
    _module: CoreCourseModuleRecord,
    _courseId: number,
    _options: CoreCourseDownloadOptions,
  ): Promise<CoreCourseActivityContent> {
    return {};
  }

  /**
   * Reads everything else that the activity's screens read, with the given pre-sets, so that it is available offline.
   */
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
    const { siteId } = options;
    const { texts = [], files = [] } = await this.readContent(module, courseId, options);
    const extra = await this.downloadContent(module, courseId, options);
    const all = [
      files,
      await this.getEmbeddedFiles(texts.join('\n'), siteId),
      await this.getFiles(module, courseId, true, siteId),
    ];
    await this.downloadFiles(module, all.flat(), options);

    return extra;
  }

  /** Stores files as belonging to the module, so that they count for its size and are deleted with it. */
  protected async downloadFiles(
    module: CoreCourseModuleRecord,
    files: CoreSiteFile[],
    { siteId, dirPath, signal }: CoreCourseDownloadOptions,
  ): Promise<void> {
    signal?.throwIfAborted();
    if (files.length) {
      await this.filepoolProvider.downloadFiles(siteId, files, this.component, module.id, {
        dirPath,
        signal,
        onProgress: (progress) => this.showProgress(module, siteId, progress),
      });
    }
  }

  protected showProgress({ id }: CoreCourseModuleRecord, siteId: string, progress: CoreDownloadProgress): void {
    this.progress.set(`${siteId}:${id}`, progress);
  }

  /** The site's files that a text shows or links to. */
  protected async getEmbeddedFiles(html: string | undefined, siteId: string): Promise<CoreSiteFile[]> {
    return [
      ...embeddedFiles(html, await this.sitesProvider.getSite(siteId)),
      ...(await this.pluginFileDelegate.getFilesInText(html ?? '', siteId)),
    ];
  }

  /**
   * Gives the files whose size counts before the download. Pictures in texts are left out: they are small, and the site
   * would have to be asked for hundreds of sizes.
   */
  private async getLargeFiles(
    module: CoreCourseModuleRecord,
    courseId: number,
    siteId: string,
  ): Promise<CoreSiteFile[]> {
    // Nobody sees these answers, and there may be hundreds of them.
    const preSets = { since: performance.now() - CoreSite.FREQUENCY_USUALLY };
    const { texts = [], files = [] } = await this.readContent(module, courseId, { siteId, preSets });

    return [...files, ...(await this.pluginFileDelegate.getFilesInText(texts.join('\n'), siteId))];
  }

  /** Downloads the module as one package, so that the package's status is that of the module. */
  protected async prefetchPackage(
    module: CoreCourseModuleRecord,
    courseId: number,
    single: boolean,
    downloadFunction: CoreCourseDownloadFunction,
    siteId: string,
    prefetch = false,
    dirPath?: string,
  ): Promise<void> {
    try {
      await this.filepoolProvider.downloadPackage(siteId, this.component, module.id, (signal) => {
        this.showProgress(module, siteId, { loaded: 0 });
        const options = { siteId, single, prefetch, dirPath, preSets: ONLY_FROM_SITE, signal };
        const download = downloadFunction(module, courseId, options);
        const forget = (): unknown => this.forgetLateAnswers(module, siteId).catch(() => undefined);
        signal.addEventListener('abort', () => void download.then(forget, forget));

        return download;
      });
    } finally {
      this.progress.delete(`${siteId}:${module.id}`);
    }
  }

  /** Deletes answers that a slow site has sent after the user had deleted what was being downloaded. */
  private async forgetLateAnswers(module: CoreCourseModuleRecord, siteId: string): Promise<void> {
    const status = await this.filepoolProvider.getPackageStatus(siteId, this.component, module.id);
    if (status === CoreConstants.NOT_DOWNLOADED) {
      await (await this.sitesProvider.getSite(siteId)).deleteFromWsCache(answersOf([module]));
    }
  }
}
