/**
 * Room that only the databases may use. Downloads can fill a device to the last byte, and then the application must
 * still open, keep what the user writes, and forget the files that the user deletes to make room.
 */
const FILE = 'reserve';
const SIZE = 8 * 1024 * 1024;

export async function keepReserve(): Promise<void> {
  try {
    const file = await (await navigator.storage.getDirectory()).getFileHandle(FILE, { create: true });
    if ((await file.getFile()).size < SIZE) {
      const stream = await file.createWritable();
      await stream.write(new Uint8Array(SIZE));
      await stream.close();
    }
  } catch {
    await freeReserve();
  }
}

/** Resolves with whether there was any. */
export async function freeReserve(): Promise<boolean> {
  try {
    await (await navigator.storage.getDirectory()).removeEntry(FILE);

    return true;
  } catch {
    return false;
  }
}
