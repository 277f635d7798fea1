import { inject } from '@angular/core';

import { CoreSitesProvider } from '@providers/sites';

import { CoreCourseProvider } from '../providers/course';
import type { CoreCourseDownloadSize, CoreCourseModulePrefetchHandler } from '../providers/module-prefetch-delegate';
import type { CoreCourseModuleContentRecord, CoreCourseModuleRecord } from '../server';

export interface CoreCourseDownloadOptions {
  siteId: string;
  /** The module is downloaded alone, not with its section. */
  single?: boolean;
  /** Downloads everything, not only what the user is about to see. */
  prefetch?: boolean;
  /** The folder for the content's files; the file pool's own when unset. */
  dirPath?: string;
}

/** Does the part of a download that only the activity knows. */
export type CoreCourseDownloadFunction = (
  module: CoreCourseModuleRecord,
  courseId: number,
  options: CoreCourseDownloadOptions,
) => Promise<unknown>;

/**
 * Makes the activities of one type usable offline. A feature extends it and says in `downloadContent` what its screens
 * read; the files of the module are downloaded by themselves.
 */
export abstract class CoreCourseModuleBasePrefetchHandler implements CoreCourseModulePrefetchHandler {
  abstract readonly name: string;
  abstract readonly modName: string;
  abstract readonly component: string;
  readonly isResource: boolean = false;
  readonly updatesNames?: RegExp;

  protected readonly courseProvider = inject(CoreCourseProvider);
  protected readonly sitesProvider = inject(CoreSitesProvider);

  isEnabled(): boolean | Promise<boolean> {
    return true;
  }

  download(module: CoreCourseModuleRecord, courseId: number, dirPath?: string): Promise<void> {
    return this.prefetchPackage(module, courseId, true, this.downloadContent.bind(this), undefined, false, dirPath);
  }

  prefetch(module: CoreCourseModuleRecord, courseId: number, single = false, dirPath?: string): Promise<void> {
    return this.prefetchPackage(module, courseId, single, this.downloadContent.bind(this), undefined, true, dirPath);
  }

  async invalidateContent(moduleId: number, _courseId: number): Promise<void> {
    await this.courseProvider.invalidateModule(moduleId);
  }

  async loadContents(module: CoreCourseModuleRecord, courseId: number, ignoreCache = false): Promise<void> {
    if (this.isResource) {
      await this.courseProvider.loadModuleContents(module, courseId, undefined, false, ignoreCache);
    }
  }

  /** The files that belong to the module beside its contents, such as those of its description. */
  async getFiles(module: CoreCourseModuleRecord, courseId: number): Promise<CoreCourseModuleContentRecord[]> {
    await this.loadContents(module, courseId);

    return module.contents ?? [];
  }

  async getDownloadSize(module: CoreCourseModuleRecord, courseId: number): Promise<CoreCourseDownloadSize> {
    const files = await this.getFiles(module, courseId);

    return {
      size: files.reduce((sum, { filesize }) => sum + (filesize ?? 0), 0),
      total: files.every(({ filesize }) => filesize !== undefined),
    };
  }

  /** Fetches the data that the activity's screens read, so that it is there offline. */
  protected async downloadContent(
    _module: CoreCourseModuleRecord,
    _courseId: number,
    _options: CoreCourseDownloadOptions,
  ): Promise<unknown> {
    return undefined;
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
    await downloadFunction(module, courseId, { siteId, single, prefetch, dirPath });
  }
}
