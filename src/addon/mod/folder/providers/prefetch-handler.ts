import { Injectable } from '@angular/core';

import { CoreCourseModuleBasePrefetchHandler } from '@core/course/classes/module-prefetch-handler';

import { AddonModFolderProvider } from './folder';

/** Brings all files of a folder to the device. */
@Injectable({ providedIn: 'root' })
export class AddonModFolderPrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModFolder';
  readonly modName = 'folder';
  readonly component = AddonModFolderProvider.COMPONENT;
  override readonly isResource = true;
}
