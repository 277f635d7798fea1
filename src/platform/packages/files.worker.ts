import { findFile, findFolder } from '../service-worker/stored-files';
import { type PackageFolders, findPlace } from './places';
import type { FileAnswer, FileRequest } from './protocol';

export interface PackageFiles {
  folders: PackageFolders;
  /** The application's address. */
  application: string;
}

const MOST_NEIGHBOURS = 50;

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

  const findNeighbours = async (request: FileRequest): Promise<Record<string, Blob>> => {
    const place = findPlace(request, folders, application);
    if (request.isAddress || !('stored' in place)) {
      return {};
    }
    const [own, ...parents] = place.stored.split('/').reverse();
    const [type] = /\.[^.]*$/.exec(own) ?? [''];
    const names: string[] = [];
    for await (const name of (await findFolder(parents.reverse())).keys()) {
      if (name.endsWith(type)) {
        names.push(name);
      }
    }
    names.sort((a, b) => a.localeCompare(b, undefined, { numeric: true }));
    const first = names.indexOf(own) + 1;
    const folder = request.path.slice(0, request.path.length - own.length);
    const found = names.slice(first, first + MOST_NEIGHBOURS).map(async (name) => {
      const path = folder + name;
      // The package may have no right to what lies beside its file.
      const file = await find({ id: '', path }).catch(() => null);

      return file ? [[path, file] as const] : [];
    });

    return Object.fromEntries((await Promise.all(found)).flat());
  };

  port.onmessage = async ({ data }: MessageEvent<FileRequest>): Promise<void> => {
    const file = await find(data).catch(() => null);
    const neighbours = data.withNeighbours ? await findNeighbours(data).catch(() => ({})) : undefined;
    port.postMessage({ id: data.id, file, neighbours } satisfies FileAnswer);
  };
};
