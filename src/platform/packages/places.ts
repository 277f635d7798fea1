import { STORED_PREFIX, decodePath } from '../files/addresses';
import type { FileRequest } from './protocol';

/**
 * Paths of what a package may read, by the paths at which it finds them below its own address; its own folder has the
 * empty one. They are folders of the storage or, from `assets/` on, of the application.
 */
export type PackageFolders = Record<string, string>;

const ASSETS = 'assets/';

export type PackagePlace = { stored: string } | { asset: string };

/**
 * Where a file lies that a package asks for: the path of a stored one, or the address of one of the application's assets,
 * such as the players that packages of one kind share. A package may ask for anything: what is compared here is what is
 * read.
 *
 * @param application The application's address.
 */
export function findPlace(
  { path, isAddress }: Pick<FileRequest, 'path' | 'isAddress'>,
  folders: PackageFolders,
  application: string,
): PackagePlace {
  const assetAt = (address: string): PackagePlace => {
    const { href } = new URL(address, application);
    if (!href.startsWith(application + ASSETS)) {
      throw new Error('This is no asset');
    }

    return { asset: href };
  };
  const storedAt = (place: string): PackagePlace => {
    const isInside = Object.values(folders).some((folder) => place.startsWith(`${folder}/`));
    if (!isInside || place.split('/').includes('..')) {
      throw new Error('This is no file of the package');
    }

    return { stored: place };
  };

  if (isAddress) {
    const { href } = new URL(path);
    const stored = application + STORED_PREFIX;

    return href.startsWith(stored) ? storedAt(decodePath(href.slice(stored.length))) : assetAt(href);
  }
  const place = placeIn(folders, path);

  return place.startsWith(ASSETS) ? assetAt(place.split('/').map(encodeURIComponent).join('/')) : storedAt(place);
}

/** In the folder that the longest of the names stands for. */
function placeIn(folders: PackageFolders, path: string): string {
  const [name] = Object.keys(folders)
    .filter((folder) => !folder || path.startsWith(`${folder}/`))
    .sort((a, b) => b.length - a.length);

  return folders[name] + (name ? path.slice(name.length) : `/${path}`);
}
