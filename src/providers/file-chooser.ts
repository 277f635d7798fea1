import type { CoreAttachment } from '@classes/attachment';
import type { CoreSite } from '@classes/site';

/** Lets the user add a file to a form. The file uploader serves it; screen parts ask for it by this name. */
export abstract class CoreFileChooser {
  /**
   * @param maxSize In bytes, -1 for no limit.
   * @param allowOffline The form can keep the file until it can be sent.
   * @param title Ready text.
   * @param site The account whose form it is.
   * @returns The entry of a copy in the temporary folder.
   */
  abstract chooseFile(
    maxSize: number,
    mimetypes?: string[],
    allowOffline?: boolean,
    title?: string,
    site?: CoreSite,
  ): Promise<CoreAttachment>;
}
