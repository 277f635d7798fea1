/** Below this part of the application's own address the service worker serves the stored files. */
export const STORED_PREFIX = 'stored/';
/** The folder of the web view's own file system that is the storage root. Databases and others lie beside it. */
export const STORAGE_FOLDER = 'files';
/** What other programs share into the application waits here, a folder for each file, until it belongs to an account. */
export const INBOX_FOLDER = 'inbox';
/** A file in the inbox is called so until all of it is there. No name that comes from outside begins with a dot. */
export const ARRIVING = '.arriving';
/** Nobody asks any more for what has waited so long there, in milliseconds. */
export const INBOX_LIFETIME = 24 * 3600000;
/** Left behind when the web view is closed while it writes a file. */
export const UNFINISHED_WRITE = /\.crswap$/;

/** In bytes. File systems take 255, and a number or a hash may come behind the name. */
const LONGEST_NAME = 200;

/** TypeScript doesn't know yet that files can be moved. */
export type MovableHandle = FileSystemFileHandle & {
  move(folder: FileSystemDirectoryHandle, name: string): Promise<void>;
};

/** Names from elsewhere may be longer than a device takes, above all in letters of several bytes. */
export function shortName(name: string): string {
  const [, stem, extension = ''] = /^(.*?)(\.[^.]{1,20})?$/s.exec(name)!;
  const encoder = new TextEncoder();
  const { read } = encoder.encodeInto(stem, new Uint8Array(LONGEST_NAME - encoder.encode(extension).length));

  return stem.slice(0, read) + extension;
}

/** A name that files of the same name from elsewhere don't have: "notes.pdf" becomes "notes_0a1b2c3d4e5f.pdf". */
export function uniqueName(name: string, hash: string): string {
  const dot = name.lastIndexOf('.');
  const end = dot > 0 ? dot : name.length;

  return `${name.slice(0, end)}_${hash.slice(0, 12)}${name.slice(end)}`;
}

export function originalName(name: string): string {
  return name.replace(/_[0-9a-f]{12}(?=\.[^.]*$|$)/, '');
}

/** The path that an address names, part by part. A part that isn't encoded stays as it is. */
export function decodePath(address: string): string {
  return address.split('/').map(decodePart).join('/');
}

function decodePart(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}
