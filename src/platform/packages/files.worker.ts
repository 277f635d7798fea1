import { findFile } from '../service-worker/stored-files';
import { type PackageFolders, findPlace } from './places';
import type { FileAnswer, FileRequest } from './protocol';

export interface PackageFiles {
  folders: PackageFolders;
  /** The application's address. */
  application: string;
}

/** Hands the files of one package over, away from the thread of the screens. A file is a reference: nothing is copied. */
onmessage = ({ data: { folders, application }, ports: [port] }: MessageEvent<PackageFiles>): void => {
  const find = async (request: FileRequest): Promise<Blob | null> => {
    const place = findPlace(request, folders, application);
    if ('stored' in place) {
      return findFile(place.stored);
    }
    const response = await fetch(place.asset);

    return response.ok ? response.blob() : null;
  };

  port.onmessage = async ({ data }: MessageEvent<FileRequest>): Promise<void> => {
    const file = await find(data).catch(() => null);
    port.postMessage({ id: data.id, file } satisfies FileAnswer);
  };
};
