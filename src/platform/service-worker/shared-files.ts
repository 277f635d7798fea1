import { ARRIVING, INBOX_FOLDER, INBOX_LIFETIME, type MovableHandle, STORAGE_FOLDER } from '../files/addresses';

/** Below the application's address: where the system sends what its user shares. */
export const SHARE_PATH = 'share';
/** Any page of the web can send something here, too, so it must not fill the device. In bytes. */
const LIMIT = 1024 ** 3;

/** Puts files aside until their user says for which account they are, and opens the application. */
export async function takeSharedFiles(request: Request, address: string): Promise<Response> {
  let problem = '';
  try {
    const files = (await request.formData()).getAll('files').filter((entry) => entry instanceof File);
    await keep(files.filter(({ name }) => name));
  } catch (error) {
    problem = (error as Error).name === 'QuotaExceededError' ? 'space' : 'other';
  }

  return Response.redirect(`${address}?shared=${problem}`, 303);
}

async function keep(files: File[]): Promise<void> {
  const storage = await (await navigator.storage.getDirectory()).getDirectoryHandle(STORAGE_FOLDER, { create: true });
  const inbox = await storage.getDirectoryHandle(INBOX_FOLDER, { create: true });
  const size = files.reduce((sum, file) => sum + file.size, await tidy(inbox));
  if (size > LIMIT) {
    throw new DOMException('Too much is waiting', 'QuotaExceededError');
  }
  // Some may have the same name.
  const folders = files.map(() => crypto.randomUUID());

  try {
    const arrived: (() => Promise<void>)[] = [];
    for (const [index, file] of files.entries()) {
      const folder = await inbox.getDirectoryHandle(folders[index], { create: true });
      const handle = (await folder.getFileHandle(ARRIVING, { create: true })) as MovableHandle;
      await file.stream().pipeTo(await handle.createWritable());
      arrived.push(() => handle.move(folder, cleanName(file.name)));
    }
    // The application may be open meanwhile, and its user must not take half a film for the whole.
    for (const show of arrived) {
      await show();
    }
  } catch (error) {
    await Promise.allSettled(folders.map((folder) => inbox.removeEntry(folder, { recursive: true })));
    throw error;
  }
}

/** Removes what nobody has asked for, and gives the size of the rest. */
async function tidy(inbox: FileSystemDirectoryHandle): Promise<number> {
  let size = 0;
  for await (const folder of inbox.values()) {
    const files: File[] = [];
    for await (const entry of (folder as FileSystemDirectoryHandle).values()) {
      files.push(await (entry as FileSystemFileHandle).getFile());
    }
    // In an empty folder something may be about to arrive.
    if (!files.length || files.some(({ lastModified }) => Date.now() - lastModified < INBOX_LIFETIME)) {
      size += files.reduce((sum, file) => sum + file.size, 0);
    } else {
      await inbox.removeEntry(folder.name, { recursive: true });
    }
  }

  return size;
}

/** No name leads out of the folder, and systems refuse some characters. */
function cleanName(name: string): string {
  return name.replace(/[\\/:*?"<>|\p{Cc}]+/gu, '-').replace(/^\.+/, '') || 'file';
}
