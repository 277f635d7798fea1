import type { SQLiteDBStatement } from '@classes/sqlitedb';
import { CoreConstants } from '@core/constants';

import { STORAGE_FOLDER } from '../files/addresses';

export async function removeStoredFile(path: string): Promise<void> {
  const { folder, name } = await find(path);
  await folder.removeEntry(name);
}

export async function isStored(path: string): Promise<boolean> {
  try {
    const { folder, name } = await find(path);
    await folder.getFileHandle(name);

    return true;
  } catch (error) {
    return (error as Error).name !== 'NotFoundError';
  }
}

async function find(path: string): Promise<{ folder: FileSystemDirectoryHandle; name: string }> {
  const names = [STORAGE_FOLDER, ...path.split('/').filter(Boolean)];
  const name = names.pop()!;
  let folder = await navigator.storage.getDirectory();
  for (const part of names) {
    folder = await folder.getDirectoryHandle(part);
  }

  return { folder, name };
}

/** What belongs to a lost file doesn't count as downloaded. Of courses that is found out again when one is opened. */
export function forgetFile(fileId: string): SQLiteDBStatement[] {
  const missing = CoreConstants.NOT_DOWNLOADED;

  return [
    [
      'UPDATE filepool_packages SET status = ?, previous = ?, extra = NULL WHERE EXISTS (SELECT 1 FROM filepool_files_links l ' +
        'WHERE l.fileId = ? AND l.component = filepool_packages.component AND l.componentId = filepool_packages.componentId)',
      [missing, missing, fileId],
    ],
    ['DELETE FROM filepool_files_links WHERE fileId = ?', [fileId]],
    ['DELETE FROM filepool_files WHERE fileId = ?', [fileId]],
    ['DELETE FROM course_status WHERE status = ?', [CoreConstants.DOWNLOADED]],
  ];
}
