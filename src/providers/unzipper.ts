import type { CoreUnzipProgress } from './file';

/** Unpacks archives. The device's emulation serves it. */
export abstract class CoreUnzipper {
  /**
   * @param source Address of the archive.
   * @param destination Address of a folder that is there.
   */
  abstract unzip(
    source: string,
    destination: string,
    onProgress?: (progress: CoreUnzipProgress) => void,
  ): Promise<unknown>;
}
