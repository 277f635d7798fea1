/** What a package has said to its `API`, in the order in which it said it. */
export interface PackageResult {
  /** Grows, also over a reload of the frame. */
  n: number;
  key: string;
  result: unknown;
}

/**
 * Keeps a result until the application has taken it.
 *
 * @param key What waits under the same key is replaced, so that a package may say it as often as it likes. Without one
 * every result arrives.
 * @returns Whether it is on the disk: whatever ends the browser now, it arrives. While a page closes, and in browsers that
 * let nobody look, it is true when the browser has taken the result, which it writes some seconds later.
 */
export type SavePackageResult = (result: unknown, key?: string) => boolean;

/**
 * What a file `<name>.package.ts` of a feature exports. It runs inside the frame, beside the package, and so knows
 * nothing but its values.
 *
 * @returns The object that the package finds as `API`. The application can call its functions too.
 */
export type CreatePackageApi = (values: any, save: SavePackageResult) => object;

/** From the application, once the frame has said that it is there. Its ports are those of the results and of the files. */
export interface PackageLaunch {
  launch: string;
  /** Its address. Packages may use what lies there in `assets`, and their own files by their addresses there. */
  application: string;
  /** Without one the frame only gives the results that are left. */
  start?: string;
  api?: { name: string; values: unknown };
  /** Names the button that closes what the package opens beside its page. */
  closeLabel: string;
  /** In which the application's language is written: `ltr` or `rtl`. */
  direction: string;
  /** Packages of others have been here before. */
  wipe?: boolean;
  /** The host has no cookies but those of packages. */
  ownsCookies: boolean;
  /** The host has the files of the package, which otherwise come from the application. */
  hasFiles: boolean;
}

/** Later orders of the application. Each is obeyed after the one before, and answered on the port that comes with it. */
export type PackageOrder = { go: string } | { call: string; args: unknown[] };

/** What the frame tells the application, beside what the package itself may say to the window around it. */
export type PackageEvent =
  | { type: 'ready' }
  /** What others have left is gone, and the files of the origin are kept for later. */
  | { type: 'started' }
  | { type: 'shown'; url: string }
  /** A result found no place on the disk. */
  | { type: 'full' }
  | { type: 'failed'; reason: string }
  | { type: 'link'; url: string }
  /** After a link: the browser has forgotten the tap, or has used it up for a window. */
  | { type: 'untapped' };

/** Marks the messages of the frame. Everything else between the two windows is the package's own. */
export const PACKAGE_EVENT = 'calvenor-package';

/** Between the frame's worker and the application: one result after the other, or nothing when none is left. */
export interface ResultsMessage {
  next?: PackageResult;
}

export interface ResultsAnswer {
  stored: number;
}

/** A file that the package asks for, by its path below the package's folder or by an address of the application. */
export interface FileRequest {
  id: string;
  path: string;
  isAddress?: boolean;
  /** Others of its kind in its folder are likely to be asked for next, and finding them together is much faster. */
  withNeighbours?: boolean;
}

export interface FileAnswer {
  id: string;
  file: Blob | null;
  /** By their paths. */
  neighbours?: Record<string, Blob>;
}
