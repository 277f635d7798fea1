import { Injectable } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';

export interface AddonFilesUpload {
  filename: string;
}

/** Keeps files on the device until they lie among the user's private files. */
@Injectable({ providedIn: 'root' })
export class AddonFilesOfflineProvider extends CoreOfflineBaseProvider<
  AddonFilesUpload,
  string,
  { filenames: string[] }
> {
  readonly component = 'AddonFiles';

  protected syncIdOf = (): string => 'private';
}
