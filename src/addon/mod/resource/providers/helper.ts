import { Injectable, inject } from '@angular/core';

import type { CoreCourseModuleContentRecord } from '@core/course/server';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CorePackageStore, type CoreStoredPackage } from '@providers/packages/store';
import { CoreSiteFileOpener } from '@providers/site-file-opener';
import { CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';

import { AddonModResourceProvider, type AddonModResourceWithFile, isPage } from './resource';

/** How a resource is shown. */
export interface AddonModResourceView {
  /** In a frame, as a part of the screen, or with a button that opens it. */
  mode: 'iframe' | 'embedded' | 'external';
  src: string;
  contentText: string;
  /** The version of a page on the device that `src` leads to. */
  stored?: CoreStoredPackage<string>;
}

@Injectable({ providedIn: 'root' })
export class AddonModResourceHelperProvider {
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private readonly opener = inject(CoreSiteFileOpener);
  private readonly packages = inject(CorePackageStore);

  async getView(
    { cmid, display, file }: AddonModResourceWithFile,
    siteId: string,
  ): Promise<AddonModResourceView | undefined> {
    const view: AddonModResourceView = { mode: 'external', src: '', contentText: '' };
    if (!file) {
      return undefined;
    }
    if (display === 'open') {
      return view;
    }
    if (isPage(file)) {
      const stored = await this.packages.find({
        siteId,
        component: AddonModResourceProvider.COMPONENT,
        moduleId: cmid,
      });

      return { ...view, mode: 'iframe', stored, src: stored?.getAddress(stored.about) ?? file.fileurl };
    }
    if (this.mimetypeUtils.getExtension(file.filename) === 'pdf') {
      return navigator.pdfViewerEnabled
        ? { ...view, mode: 'iframe', src: await this.getSource(cmid, file, siteId) }
        : view;
    }
    const contentText = this.mimetypeUtils.getEmbedMarkupForFile(file);

    return contentText ? { ...view, mode: 'embedded', contentText } : view;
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
