import { Injectable, inject } from '@angular/core';

import type { CoreCourseModuleContentRecord } from '@core/course/server';
import { CoreFilepoolProvider } from '@providers/filepool';
import {
  type CorePackageOnSite,
  CorePackageStore,
  type CoreStoredPackage,
  pathInPackage,
} from '@providers/packages/store';
import { CoreSiteFileOpener } from '@providers/site-file-opener';
import { CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';

import { AddonModResourceProvider, type AddonModResourceWithFile, isPage } from './resource';

/** How a resource is shown. */
export interface AddonModResourceView {
  /** In a frame, as a part of the screen, or with a button that opens it. */
  mode: 'iframe' | 'embedded' | 'external';
  src: string;
  contentText: string;
  /** The version of a page on the device that `src` leads to, or that on the site. */
  stored?: CoreStoredPackage<string>;
  onSite?: CorePackageOnSite;
  /** Of a document: as long as it is the same, it stays open as it is. */
  timemodified?: number;
}

@Injectable({ providedIn: 'root' })
export class AddonModResourceHelperProvider {
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private readonly opener = inject(CoreSiteFileOpener);
  private readonly packages = inject(CorePackageStore);

  /** @param answersLate See `CorePackageStore.choose`. */
  async getView(
    { cmid, display, file, files }: AddonModResourceWithFile,
    siteId: string,
    answersLate?: () => void,
  ): Promise<AddonModResourceView | undefined> {
    const view: AddonModResourceView = { mode: 'external', src: '', contentText: '' };
    if (!file) {
      return undefined;
    }
    // A page without the files that belong to it is no use to anybody.
    if (display === 'open' && !(isPage(file) && files.length > 1)) {
      return view;
    }
    if (isPage(file)) {
      const owner = { siteId, component: AddonModResourceProvider.COMPONENT, moduleId: cmid };
      const about = pathInPackage(file);
      const { stored, onSite } = await this.packages.choose(owner, { files, about }, answersLate);

      return {
        ...view,
        mode: 'iframe',
        stored,
        onSite,
        src: stored ? stored.getAddress(stored.about) : onSite.getAddress(about)!,
      };
    }
    const { timemodified } = file;
    if (this.mimetypeUtils.getExtension(file.filename) === 'pdf') {
      return navigator.pdfViewerEnabled
        ? { ...view, mode: 'iframe', timemodified, src: await this.getSource(cmid, file, siteId) }
        : view;
    }
    // The text is another one when the file is.
    const fileurl = `${file.fileurl}#${timemodified ?? ''}`;
    const contentText = this.mimetypeUtils.getEmbedMarkupForFile({ ...file, fileurl });
    if (!contentText) {
      return view;
    }
    // Tells the device how old its copy may be.
    await this.getSource(cmid, file, siteId);

    return { ...view, mode: 'embedded', contentText };
  }

  open(moduleId: number, file: CoreCourseModuleContentRecord, siteId: string): Promise<void> {
    return this.opener.open(file, { siteId, component: AddonModResourceProvider.COMPONENT, componentId: moduleId });
  }

  private getSource(moduleId: number, file: CoreCourseModuleContentRecord, siteId: string): Promise<string> {
    return this.filepool.getSrcByUrl(
      siteId,
      file.fileurl,
      AddonModResourceProvider.COMPONENT,
      moduleId,
      file.timemodified,
    );
  }
}
