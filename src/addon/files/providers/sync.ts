/*
 * Sends one waiting upload: its files go up first, and the id this gives tells the site what to
 * add to the private files.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import { AddonFilesProvider } from './files';
import { AddonFilesOfflineProvider, type AddonFilesUpload } from './offline';

/** Sends private files. */
@Injectable({ providedIn: 'root' })
export class AddonFilesSyncProvider extends CoreSyncBaseProvider<AddonFilesUpload, string> {
  override readonly areIndependent = true;
  protected readonly offline = inject(AddonFilesOfflineProvider);
  private readonly files = inject(AddonFilesProvider);

  async send(_upload: AddonFilesUpload, { siteId, write, uploadFiles }: CoreOfflineSending): Promise<void> {
    await write('core_files_add_private_files', { itemid: await uploadFiles() });
    // Comes after the write, since a list read before it would store the old contents again. The
    // site is named because the upload may belong to one that is not open now.
    await this.files.invalidateFiles('private', siteId);
  }

  describe({ filename }: AddonFilesUpload): CoreOfflineDescription {
    return { name: filename };
  }
}
