import { STORAGE_FOLDER } from './addresses';
import type { WriteRequest } from './protocol';

interface SyncAccess {
  write(data: ArrayBuffer, options: { at: number }): number;
  truncate(size: number): void;
  flush(): void;
  close(): void;
}

/** Changes a part of a file of the storage. */
export async function changeFile(
  top: FileSystemDirectoryHandle,
  { path, position = 0, content, size }: Omit<WriteRequest, 'id'>,
): Promise<void> {
  let folder = await top.getDirectoryHandle(STORAGE_FOLDER);
  for (const name of path.slice(0, -1)) {
    folder = await folder.getDirectoryHandle(name);
  }
  const file = await folder.getFileHandle(path[path.length - 1]);
  const bytes = content instanceof Blob ? await content.arrayBuffer() : content;
  const access = await (file as unknown as { createSyncAccessHandle(): Promise<SyncAccess> }).createSyncAccessHandle();

  try {
    if (size !== undefined) {
      access.truncate(size);
    }
    // Private windows of some browsers don't throw on a full disk: they answer with a number that makes no sense.
    if (bytes && access.write(bytes, { at: position }) !== bytes.byteLength) {
      throw new DOMException('Not everything could be written', 'QuotaExceededError');
    }
    access.flush();
  } finally {
    access.close();
  }
}
