import { STORED_PREFIX, decodePath } from '../files/addresses';
import { findFile } from '../service-worker/stored-files';
import type { FileAnswer, FileRequest } from './protocol';

export interface PackageFolder {
  /** Path of the folder that the package may read. */
  folder: string;
  /** The application's address. */
  application: string;
}

/**
 * Hands the files of one package over, away from the thread of the screens. A file is a reference: nothing is copied.
 * The application's own assets go along, such as the players that packages of one kind share.
 */
onmessage = ({ data: { folder, application }, ports: [port] }: MessageEvent<PackageFolder>): void => {
  const stored = `${application}${STORED_PREFIX}`;
  const assets = `${application}assets/`;

  const find = async ({ path, isAddress }: FileRequest): Promise<Blob> => {
    if (!isAddress) {
      return findFile(`${folder}/${path}`);
    }
    if (path.startsWith(assets)) {
      return (await fetch(path)).blob();
    }
    const storedPath = decodePath(path.slice(stored.length));
    if (!path.startsWith(stored) || !storedPath.startsWith(`${folder}/`)) {
      throw new Error('This is no file of the package');
    }

    return findFile(storedPath);
  };

  port.onmessage = async ({ data }: MessageEvent<FileRequest>): Promise<void> => {
    const file = await find(data).catch(() => null);
    port.postMessage({ id: data.id, file } satisfies FileAnswer);
  };
};
