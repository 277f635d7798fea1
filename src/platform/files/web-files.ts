import { Injectable } from '@angular/core';

import { CoreFileErrorCode } from '@classes/errors';

import { type MovableHandle, STORAGE_FOLDER, UNFINISHED_WRITE } from './addresses';
import { FileSystemError } from './file-error';
import type { WriteAnswer, WriteRequest } from './protocol';

export interface WebFilesItem {
  name: string;
  isFile: boolean;
}

export interface LookupFlags {
  create?: boolean;
  /** With `create`: it must not be there yet. */
  exclusive?: boolean;
}

/** How many files of a folder are worked on at once. */
const PARALLEL = 16;

/**
 * The web view's own file system, by paths with "/" between their parts. It has no folder moves, and changes parts of a
 * file only in a worker: both are made up for here.
 */
@Injectable({ providedIn: 'root' })
export class WebFiles {
  private root?: Promise<FileSystemDirectoryHandle>;
  private worker?: Worker;
  private lastId = 0;
  /**
   * The places of folders, which spare a message for each part of a path. Whether a folder is there, now or again, the
   * web view finds out whenever one is used.
   */
  private readonly places = new Map<string, FileSystemDirectoryHandle>();
  private readonly writes = new Map<number, { resolve(): void; reject(error: unknown): void }>();
  private readonly startedAt = Date.now();

  isAvailable(): boolean {
    return typeof navigator !== 'undefined' && !!navigator.storage?.getDirectory;
  }

  /** Throws when the path leads to an entry of the other kind. */
  async getFolder(path: string, { create, exclusive }: LookupFlags = {}): Promise<FileSystemDirectoryHandle> {
    if (!partsOf(path).length) {
      return attempt(() => this.getRoot());
    }
    const { folder, name } = split(path);
    const parent = await this.findPlace(folder);
    const found = await attempt(async () => {
      if (create && exclusive && (await exists(parent, name))) {
        throw new FileSystemError(CoreFileErrorCode.PathExists);
      }

      return parent.getDirectoryHandle(name, { create });
    });
    this.places.set(partsOf(path).join('/'), found);

    return found;
  }

  async getFile(path: string, { create, exclusive }: LookupFlags = {}): Promise<FileSystemFileHandle> {
    const { folder, name } = split(path);
    const parent = await this.findPlace(folder);

    return attempt(async () => {
      if (create && exclusive && (await exists(parent, name))) {
        throw new FileSystemError(CoreFileErrorCode.PathExists);
      }

      return parent.getFileHandle(name, { create });
    });
  }

  /** Whether the path leads to a file; false for a folder. */
  async isFile(path: string): Promise<boolean> {
    return !!(await this.findFile(path));
  }

  /** The file as it is now. Its bytes are only read when they are asked for. */
  async read(path: string): Promise<File> {
    const handle = await this.getFile(path);

    return attempt(() => handle.getFile());
  }

  async list(path: string): Promise<WebFilesItem[]> {
    const folder = await this.getFolder(path);

    return attempt(async () => {
      const items: WebFilesItem[] = [];
      for await (const entry of folder.values()) {
        if (UNFINISHED_WRITE.test(entry.name)) {
          void this.removeLeftover(folder, entry as FileSystemFileHandle);
        } else {
          items.push({ name: entry.name, isFile: entry.kind === 'file' });
        }
      }

      return items;
    });
  }

  /** Replaces all that the file holds; until it is done, the file stays as it was. */
  async write(path: string, content: FileSystemWriteChunkType): Promise<void> {
    const handle = await this.getFile(path);

    await attempt(async () => {
      const stream = await handle.createWritable();
      try {
        await stream.write(content);
        await stream.close();
      } catch (error) {
        await stream.abort().catch(() => undefined);
        throw error;
      }
    });
  }

  /** Changes a part of the file in place, so that adding to a large file costs no more than what is added. */
  async writeAt(path: string, position: number, content: Blob | ArrayBuffer): Promise<void> {
    await this.change({ path: partsOf(path), position, content });
  }

  async truncate(path: string, size: number): Promise<void> {
    await this.change({ path: partsOf(path), size });
  }

  async remove(path: string, recursive = false): Promise<void> {
    const { folder, name } = split(path);
    const parent = await this.findPlace(folder);

    await attempt(() => parent.removeEntry(name, { recursive }));
  }

  /** Moves a file, over the one that may lie at its new place, or a folder. */
  async move(from: string, to: string): Promise<void> {
    if (partsOf(from).join('/') === partsOf(to).join('/')) {
      return;
    }
    const file = await this.findFile(from);
    if (file) {
      await this.moveFile(file, to);
    } else {
      await this.transferFolder(from, to, async (source, target) => this.moveFile(await this.getFile(source), target));
      await this.remove(from, true);
    }
  }

  async copy(from: string, to: string): Promise<void> {
    if (await this.isFile(from)) {
      await this.copyFile(from, to);
    } else {
      await this.transferFolder(from, to, (source, target) => this.copyFile(source, target));
    }
  }

  /** Bytes that may still be written, as far as the web view tells. */
  async getFreeSpace(): Promise<number> {
    const { quota, usage } = (await globalThis.navigator?.storage?.estimate?.()) ?? {};

    return quota === undefined ? Number.POSITIVE_INFINITY : Math.max(0, quota - (usage ?? 0));
  }

  protected openRoot(): Promise<FileSystemDirectoryHandle> {
    return navigator.storage.getDirectory();
  }

  protected createWorker(): Worker {
    return new Worker(new URL('./files.worker', import.meta.url), { type: 'module', name: 'files' });
  }

  /** One change after the other: the web view may hang when several files are opened for it at once. */
  protected change(request: Omit<WriteRequest, 'id'>): Promise<void> {
    if (!this.worker) {
      const worker = (this.worker = this.createWorker());
      const giveUp = (message: string): void => {
        if (worker === this.worker) {
          this.worker = undefined;
          this.writes.forEach(({ reject }) => reject(new FileSystemError(CoreFileErrorCode.NotReadable, message)));
          this.writes.clear();
        }
      };
      worker.onmessage = ({ data }: MessageEvent<WriteAnswer>): void => {
        if ('life' in data) {
          void navigator.locks.request(data.life, () => giveUp('The worker has ended'));

          return;
        }
        const write = this.writes.get(data.id);
        this.writes.delete(data.id);
        if (data.error) {
          write?.reject(FileSystemError.from(data.error));
        } else {
          write?.resolve();
        }
      };
      worker.onerror = (event): void => {
        event.preventDefault();
        giveUp(event.message);
      };
    }
    const id = ++this.lastId;

    return new Promise<void>((resolve, reject) => {
      this.writes.set(id, { resolve, reject });
      this.worker!.postMessage({ ...request, id } satisfies WriteRequest);
    });
  }

  /** The folder may be gone: then what is done in it fails. */
  private async findPlace(folder: string): Promise<FileSystemDirectoryHandle> {
    return this.places.get(folder) ?? this.getFolder(folder);
  }

  /** Nothing for a folder. */
  private async findFile(path: string): Promise<FileSystemFileHandle | undefined> {
    if (!partsOf(path).length) {
      return undefined;
    }
    try {
      return await this.getFile(path);
    } catch (error) {
      if ((error as FileSystemError).code === CoreFileErrorCode.TypeMismatch) {
        return undefined;
      }
      throw error;
    }
  }

  private getRoot(): Promise<FileSystemDirectoryHandle> {
    if (!this.root) {
      this.root = this.openRoot().then((top) => top.getDirectoryHandle(STORAGE_FOLDER, { create: true }));
      this.root.catch(() => (this.root = undefined));
    }

    return this.root;
  }

  private async moveFile(file: FileSystemFileHandle, to: string): Promise<void> {
    const { folder, name } = split(to);
    const target = await this.findPlace(folder);

    await attempt(() => (file as MovableHandle).move(target, name));
  }

  private async copyFile(from: string, to: string): Promise<void> {
    const content = await this.read(from);
    await this.getFile(to, { create: true });
    await this.write(to, content);
  }

  private async transferFolder(
    from: string,
    to: string,
    transfer: (source: string, target: string) => Promise<void>,
  ): Promise<void> {
    if (`${partsOf(to).join('/')}/`.startsWith(`${partsOf(from).join('/')}/`)) {
      throw new FileSystemError(CoreFileErrorCode.InvalidModification);
    }
    await this.getFolder(from);
    const target = await this.getFolder(to, { create: true });
    for await (const _ of target.keys()) {
      throw new FileSystemError(CoreFileErrorCode.PathExists);
    }
    await this.transferItems(from, to, transfer);
  }

  private async transferItems(
    from: string,
    to: string,
    transfer: (source: string, target: string) => Promise<void>,
  ): Promise<void> {
    const items = await this.list(from);

    await inParallel(
      items.filter(({ isFile }) => isFile),
      ({ name }) => transfer(`${from}/${name}`, `${to}/${name}`),
    );
    for (const { name } of items.filter(({ isFile }) => !isFile)) {
      await this.getFolder(`${to}/${name}`, { create: true });
      await this.transferItems(`${from}/${name}`, `${to}/${name}`, transfer);
    }
  }

  private async removeLeftover(folder: FileSystemDirectoryHandle, file: FileSystemFileHandle): Promise<void> {
    try {
      if ((await file.getFile()).lastModified < this.startedAt) {
        await folder.removeEntry(file.name);
      }
    } catch {
      // It is being written at this moment, or gone already.
    }
  }
}

export async function inParallel<T>(items: T[], work: (item: T) => Promise<unknown>, limit = PARALLEL): Promise<void> {
  let next = 0;
  const run = async (): Promise<void> => {
    while (next < items.length) {
      await work(items[next++]);
    }
  };

  await Promise.all(Array.from({ length: Math.min(limit, items.length) }, run));
}

export function partsOf(path: string): string[] {
  return path.split('/').filter((part) => part && part !== '.');
}

function split(path: string): { folder: string; name: string } {
  const parts = partsOf(path);
  const name = parts.pop();
  if (name === undefined) {
    throw new FileSystemError(CoreFileErrorCode.NoModificationAllowed);
  }

  return { folder: parts.join('/'), name };
}

async function exists(folder: FileSystemDirectoryHandle, name: string): Promise<boolean> {
  try {
    await folder.getFileHandle(name);

    return true;
  } catch (error) {
    if ((error as Error).name === 'NotFoundError') {
      return false;
    }
    if ((error as Error).name === 'TypeMismatchError') {
      return true;
    }
    throw error;
  }
}

async function attempt<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    throw FileSystemError.from(error);
  }
}
