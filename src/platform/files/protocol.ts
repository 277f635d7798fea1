/** A change to a part of a file. Each is answered once. */
export interface WriteRequest {
  id: number;
  /** Names of the folders from the storage root, and of the file. */
  path: string[];
  /** Where the content goes. */
  position?: number;
  content?: Blob | ArrayBuffer;
  /** Cuts the file to this size, or fills it up. */
  size?: number;
}

export type WriteAnswer =
  | { id: number; error?: { name: string; message: string } }
  /** The name of a lock that the worker holds as long as it lives. */
  | { life: string };
