/**
 * Room that only the databases may use. Downloads and stored answers can fill a device to the last byte, and then the
 * application must still open, keep what the user writes, and forget what the user deletes to make room.
 */
const FILE = 'reserve';
const MEGABYTE = 1024 * 1024;
const SIZE = 8 * MEGABYTE;
/** What the user writes must not use this up, or nothing could be deleted any more. */
const FOR_DELETIONS = MEGABYTE;
const SMALLEST_PIECE = 16 * 1024;

/** The site gives answers and people's names again, so they don't get the reserve. */
export const REPLACEABLE = /^INSERT OR REPLACE INTO (wscache|users) /;
/** What is written when something is deleted. Files go after their records, and without them there would never be room. */
export const DELETION = /^(DELETE FROM|(INSERT OR REPLACE INTO|UPDATE) (filepool_packages|course_status)) /;

interface SyncAccess {
  getSize(): number;
  write(data: Uint8Array, options: { at: number }): number;
  truncate(size: number): void;
  close(): void;
}

/** Resolves with whether the reserve is whole. With little room left, only deletions have one. */
export async function keepReserve(): Promise<boolean> {
  const isWhole = await change((file) => {
    growTo(file, FOR_DELETIONS);

    return growTo(file, SIZE);
  });

  return !!isWhole;
}

/**
 * Lends the reserve to a write that has found no room. What the write leaves comes back at once: others would fill it.
 *
 * @param isDeletion It may have all of it.
 * @returns Nothing when there is no reserve.
 */
export async function lendReserve<T>(
  isDeletion: boolean,
  write: () => T | Promise<T>,
): Promise<{ result: T } | undefined> {
  if (!(await freeReserve(isDeletion ? 0 : FOR_DELETIONS))) {
    return undefined;
  }
  try {
    return { result: await write() };
  } finally {
    await change((file) => {
      for (let piece = SIZE; piece >= SMALLEST_PIECE; piece /= 2) {
        growTo(file, Math.min(file.getSize() + piece, SIZE));
      }
    });
  }
}

/** Resolves with whether there was more than what is to be left. */
async function freeReserve(left: number): Promise<boolean> {
  const isFreed = await change((file) => {
    const hasMore = file.getSize() > left;
    if (hasMore) {
      file.truncate(left);
    }

    return hasMore;
  });

  return !!isFreed;
}

/** Gives nothing when the file can't be had: a full device may have no room for an empty one. */
async function change<T>(work: (file: SyncAccess) => T): Promise<T | undefined> {
  try {
    const handle = await (await navigator.storage.getDirectory()).getFileHandle(FILE, { create: true });
    const file = await (
      handle as unknown as { createSyncAccessHandle(): Promise<SyncAccess> }
    ).createSyncAccessHandle();
    try {
      return work(file);
    } finally {
      file.close();
    }
  } catch {
    return undefined;
  }
}

/** Leaves the file as it was when there is no room. */
function growTo(file: SyncAccess, size: number): boolean {
  const old = file.getSize();
  const missing = size - old;
  try {
    // Some browsers don't throw on a full disk: they answer with a number that makes no sense.
    if (missing <= 0 || file.write(new Uint8Array(missing), { at: old }) === missing) {
      return true;
    }
  } catch {
    // The same.
  }
  file.truncate(old);

  return false;
}
