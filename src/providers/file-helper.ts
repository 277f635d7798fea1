import { Injectable } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreConstants, type CoreDownloadStatus } from '@core/constants';

import type { CoreComponentId, CoreDownloadProgress } from './filepool';

/** Rules about single files that screens share. */
@Injectable({ providedIn: 'root' })
export class CoreFileHelperProvider {
  /** Whether there is a stored copy that can be used. */
  isStateDownloaded(state: CoreDownloadStatus): boolean {
    return state === CoreConstants.DOWNLOADED || state === CoreConstants.OUTDATED;
  }

  /**
   * Opens a file of the site outside the application, from its stored copy; without one it is downloaded first. The
   * caller has asked the user before.
   */
  async downloadAndOpenFile(
    _file: CoreSiteFile,
    _component?: string,
    _componentId?: CoreComponentId,
    _state?: CoreDownloadStatus,
    _onProgress?: (progress: CoreDownloadProgress) => void,
    _siteId?: string,
  ): Promise<void> {
    // Follows with the pool.
  }

  /** Opens a file of the storage with the system's program for it, or in a new tab. */
  async openFile(_path: string, _mimetype?: string): Promise<void> {
    // Follows with the file service.
  }
}
