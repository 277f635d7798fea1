/*
 * Downloads a module's files as one package through the package store. Both `download` and
 * `prefetch` of the base class arrive at `prefetchPackage`, which runs the base's work inside the
 * store's `update`; that work then calls `downloadModule`. There the contents are read anew, and
 * the module goes to the store or, when it is no package, through the base class's own download.
 */
import { inject } from '@angular/core';

import {
  type CorePackageContent,
  type CorePackageOwner,
  CorePackageStore,
  filesInPackage,
} from '@providers/packages/store';

import type { CoreCourseModuleRecord } from '../server';
import { type CoreCourseDownloadOptions, CoreCourseModuleBasePrefetchHandler } from './module-prefetch-handler';

/**
 * Makes activities usable offline whose files belong together, such as the pages of a learning package. The screen finds
 * them through `CorePackageStore`.
 */
export abstract class CoreCoursePackagePrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  /**
   * The base's `loadContents` does nothing unless this is true, and `downloadModule` needs it to
   * fill `module.contents`.
   */
  override readonly isResource: boolean = true;

  protected readonly packages = inject(CorePackageStore);

  getFurtherDownloadedSizes(siteId: string): Promise<Map<number, number>> {
    return this.packages.getSizes(siteId, this.component);
  }

  removeFurtherFiles(module: CoreCourseModuleRecord, _courseId: number, siteId: string): Promise<void> {
    return this.packages.remove(this.ownerOf(module, siteId));
  }

  /** Whether the files of this very module belong together. */
  protected isPackage(_module: CoreCourseModuleRecord): boolean {
    return true;
  }

  /** What the screen has to know of the package, and what therefore has to fit to its files. */
  protected async describePackage(
    _module: CoreCourseModuleRecord,
    _options: CoreCourseDownloadOptions,
  ): Promise<unknown> {
    return undefined;
  }

  protected override async downloadModule(
    module: CoreCourseModuleRecord,
    courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<unknown> {
    const { siteId } = options;
    const ask = (): Promise<void> => this.loadContents(module, courseId, true, siteId);
    await ask();
    // Decided only after the contents are loaded, so that an override can judge by
    // `module.contents`.
    if (!this.isPackage(module)) {
      await super.downloadModule(module, courseId, options);

      return '';
    }
    // `readContent` isn't called for a package, so what its screens read offline belongs in
    // `downloadContent` or `describePackage`.
    await this.downloadContent(module, courseId, options);
    await this.downloadFiles(module, await this.getEmbeddedFiles(module.description, siteId), options);

    // Reads `module.contents` at each call: after another `ask`, the file list and `about` are
    // made again together.
    const describe = async (): Promise<CorePackageContent> => ({
      files: filesInPackage(module.contents),
      about: await this.describePackage(module, options),
    });

    return this.packages.download(
      this.ownerOf(module, siteId),
      await describe(),
      () => ask().then(describe),
      (progress) => this.showProgress(module, siteId, progress),
      options.signal,
    );
  }

  protected override prefetchPackage(
    ...parameters: Parameters<CoreCourseModuleBasePrefetchHandler['prefetchPackage']>
  ): Promise<void> {
    const [module, , , , siteId] = parameters;

    return this.packages.update(this.ownerOf(module, siteId), () => super.prefetchPackage(...parameters));
  }

  /**
   * `update`, `download` and `remove` have to name the same owner to reach the same package.
   */
  private ownerOf({ id }: CoreCourseModuleRecord, siteId: string): CorePackageOwner {
    return { siteId, component: this.component, moduleId: id };
  }
}
