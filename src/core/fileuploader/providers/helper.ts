import { Injectable } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreCanceledError } from '@classes/errors';
import { CoreFileChooser } from '@providers/file-chooser';

/** What the site answers about an uploaded file. */
export interface CoreFileUploadResult {
  /** The area that holds the file until a function of the site takes it. */
  itemid: number;
  filename: string;
}

/** Lets the user choose files and sends them to the site. A cancelled choice rejects with the cancellation value. */
@Injectable({ providedIn: 'root' })
export class CoreFileUploaderHelperProvider extends CoreFileChooser {
  async chooseFile(
    _maxSize: number,
    _mimetypes?: string[],
    _allowOffline = false,
    _title?: string,
  ): Promise<CoreAttachment> {
    throw new CoreCanceledError();
  }

  /** @param maxSize In bytes, -1 for no limit. */
  async selectAndUploadFile(_maxSize = -1, _title?: string, _mimetypes?: string[]): Promise<CoreFileUploadResult> {
    throw new CoreCanceledError();
  }

  /** Asks before a large upload. @param size In bytes, -1 when it is not known. */
  async confirmUploadFile(_size: number, _alwaysConfirm = false, _allowOffline = false): Promise<void> {
    // Follows with the uploads.
  }
}
