import { Injectable, inject } from '@angular/core';
import type { DirectoryEntry, Entry, FileEntry, IWriteOptions, Metadata } from '@awesome-cordova-plugins/file/ngx';

import { CoreFileErrorCode } from '@classes/errors';
import { isDevice } from '@platform/environment';
import { decodePath } from '@platform/files/addresses';
import { storageAddress } from '@platform/files/entries';
import { FileSystemError } from '@platform/files/file-error';
import { WebFiles, inParallel } from '@platform/files/web-files';
import { File } from '@platform/plugins';

import { CoreUnzipper } from './unzipper';

export type CoreFileContent = string | Blob | ArrayBuffer;

/** A file or folder of the storage. `fullPath` leads to it from the storage root, `toURL()` is its address for the web view. */
export type CoreFileSystemEntry = FileEntry | DirectoryEntry;

export interface CoreUnzipProgress {
  loaded: number;
  total: number;
}

/** The folder and the name that a path is made of. */
interface Place {
  folder: string;
  name: string;
}

const REPLACE: IWriteOptions = { replace: true, truncate: 0 };
const APPEND: IWriteOptions = { replace: true, append: true };

/** Reads and writes the files of the application, by paths relative to its storage root. */
@Injectable({ providedIn: 'root' })
export class CoreFileProvider {
  /** For working copies: it is emptied at every start. */
  static readonly TMPFOLDER = 'tmp';

  /** What `readFile` gives: the text, the value of a JSON text, an address with the data in it, or the bytes. */
  static readonly FORMATTEXT = 'text';
  static readonly FORMATJSON = 'json';
  static readonly FORMATDATAURL = 'dataurl';
  static readonly FORMATARRAYBUFFER = 'arraybuffer';

  private readonly file = inject(File);
  private readonly unzipper = inject(CoreUnzipper);
  private readonly webFiles = inject(WebFiles);

  isAvailable(): boolean {
    return isDevice() || this.webFiles.isAvailable();
  }

  /** Whether the storage is the web view's own, and not the device's. */
  usesHTMLAPI(): boolean {
    return !isDevice();
  }

  async getBasePath(): Promise<string> {
    return this.getBasePathInstant();
  }

  /** Joined with the path of a stored file, it gives an address from which the web view loads the file. */
  getBasePathInstant(): string {
    return this.file.dataDirectory;
  }

  /** Where the application's own files lie. */
  getWWWPath(): string {
    return new URL('.', document.baseURI).href;
  }

  async readFile(path: string, format?: typeof CoreFileProvider.FORMATTEXT): Promise<string>;
  async readFile<T = any>(path: string, format: string): Promise<T>;
  async readFile(path: string, format: string = CoreFileProvider.FORMATTEXT): Promise<any> {
    const { folder, name } = this.placeOf(path);
    const address = this.addressOf(folder);

    switch (format) {
      case CoreFileProvider.FORMATDATAURL:
        return this.file.readAsDataURL(address, name);
      case CoreFileProvider.FORMATARRAYBUFFER:
        return this.file.readAsArrayBuffer(address, name);
      case CoreFileProvider.FORMATJSON:
        return JSON.parse(await this.file.readAsText(address, name));
      default:
        return this.file.readAsText(address, name);
    }
  }

  /** Creates the file, or replaces all that it held. */
  writeFile(path: string, content: CoreFileContent): Promise<FileEntry> {
    const { folder, name } = this.placeOf(path);

    return this.withFolder(folder, () => this.file.writeFile(this.addressOf(folder), name, content, REPLACE));
  }

  /** Adds to the end of a file, which is made when it is missing. */
  async appendFile(path: string, content: CoreFileContent): Promise<FileEntry> {
    const { folder, name } = this.placeOf(path);

    try {
      return await this.file.writeFile(this.addressOf(folder), name, content, APPEND);
    } catch (error) {
      if (!isNotFound(error)) {
        throw error;
      }

      return this.writeFile(path, content);
    }
  }

  async getFile(path: string): Promise<FileEntry> {
    const { folder, name } = this.placeOf(path);

    return this.file.getFile(await this.getDir(folder), name, { create: false });
  }

  getDir(path: string): Promise<DirectoryEntry> {
    return this.file.resolveDirectoryUrl(this.addressOf(normalize(path)));
  }

  async getFileSize(path: string): Promise<number> {
    return (await this.getFileInfo(path)).size;
  }

  /** Size in bytes and time of the last change in milliseconds. */
  async getFileInfo(path: string): Promise<{ size: number; timemodified: number }> {
    const { size, modificationTime } = await getMetadata(await this.getFile(path));

    return { size, timemodified: modificationTime.getTime() };
  }

  async getDirectoryContents(path: string): Promise<CoreFileSystemEntry[]> {
    return listEntries(await this.getDir(path));
  }

  async createDir(path: string): Promise<DirectoryEntry> {
    const { folder, name } = this.placeOf(path);

    return this.withFolder(folder, () => this.file.createDir(this.addressOf(folder), name, true));
  }

  async removeFile(path: string): Promise<void> {
    const { folder, name } = this.placeOf(path);
    await this.file.removeFile(this.addressOf(folder), name);
  }

  async removeDir(path: string): Promise<void> {
    const { folder, name } = this.placeOf(path);
    await this.file.removeRecursively(this.addressOf(folder), name);
  }

  /** @param parentExists Spares the look for the folder that the destination lies in. */
  async moveDir(from: string, to: string, parentExists = false): Promise<DirectoryEntry> {
    const source = this.placeOf(from);
    const target = this.placeOf(to);
    if (!parentExists && target.folder) {
      await this.createDir(target.folder);
    }

    return this.file.moveDir(
      this.addressOf(source.folder),
      source.name,
      this.addressOf(target.folder),
      target.name,
    ) as Promise<DirectoryEntry>;
  }

  /** A file at the new place is replaced. */
  moveFile(from: string, to: string): Promise<FileEntry> {
    return this.transfer('moveFile', from, to);
  }

  /** A file at the new place is replaced. */
  async copyFile(from: string, to: string): Promise<FileEntry> {
    return this.transfer('copyFile', from, to);
  }

  /** A name that no entry of the folder has: the given one, or with a number behind it. */
  async getUniqueNameInFolder(path: string, name: string): Promise<string> {
    const taken = new Set(
      (await this.getDirectoryContents(path).catch(() => [])).map((entry) => entry.name.toLowerCase()),
    );
    const dot = name.lastIndexOf('.');
    const end = dot > 0 ? dot : name.length;
    let free = name;

    for (let number = 1; taken.has(free.toLowerCase()); number++) {
      free = `${name.slice(0, end)} (${number})${name.slice(end)}`;
    }

    return free;
  }

  async getFolderSize(path: string): Promise<number> {
    const folders = [await this.getDir(path)];
    let size = 0;

    while (folders.length) {
      const entries = await listEntries(folders.pop()!);
      folders.push(...entries.filter((entry): entry is DirectoryEntry => entry.isDirectory));
      await inParallel(
        entries.filter(({ isFile }) => isFile),
        async (entry) => {
          // A file that goes away in the meantime takes up nothing.
          const own = await getMetadata(entry).then(
            (metadata) => metadata.size,
            () => 0,
          );
          size += own;
        },
      );
    }

    return size;
  }

  /** In bytes; without an end where nobody knows it. */
  async getFreeSpace(): Promise<number> {
    const free = await this.file.getFreeDiskSpace();

    return free < 0 ? Infinity : free;
  }

  /** @param zipUrl The address of the archive's entry, or its path. */
  async unzipFile(
    zipUrl: string,
    destFolder: string,
    onProgress?: (progress: CoreUnzipProgress) => void,
  ): Promise<void> {
    const { folder, name } = this.placeOf(zipUrl);
    const target = await this.createDir(destFolder);
    await this.unzipper.unzip(`${this.addressOf(folder)}${encodeURIComponent(name)}`, target.nativeURL, onProgress);
  }

  getFileAndDirectoryFromPath(path: string): { directory: string; name: string } {
    const end = path.lastIndexOf('/');

    return { directory: path.slice(0, Math.max(end, 0)), name: path.slice(end + 1) };
  }

  async clearTmpFolder(): Promise<void> {
    try {
      await this.removeDir(CoreFileProvider.TMPFOLDER);
    } catch (error) {
      if (!isNotFound(error)) {
        throw error;
      }
    }
  }

  private async transfer(operation: 'moveFile' | 'copyFile', from: string, to: string): Promise<FileEntry> {
    const source = this.placeOf(from);
    const target = this.placeOf(to);

    return this.withFolder(
      target.folder,
      () =>
        this.file[operation](
          this.addressOf(source.folder),
          source.name,
          this.addressOf(target.folder),
          target.name,
        ) as Promise<FileEntry>,
    );
  }

  /**
   * Most folders are there already, so they are made only when the work fails without them. Somebody else may have made
   * the folder since it failed, so looking for it now would tell nothing.
   */
  private async withFolder<T>(folder: string, work: () => Promise<T>): Promise<T> {
    try {
      return await work();
    } catch (error) {
      if (!folder || !isNotFound(error)) {
        throw error;
      }
      await this.createDir(folder);

      return work();
    }
  }

  private placeOf(path: string): Place {
    const parts = normalize(this.withoutAddress(path)).split('/');
    const name = parts.pop()!;
    if (!name) {
      throw new FileSystemError(CoreFileErrorCode.NoModificationAllowed);
    }

    return { folder: parts.join('/'), name };
  }

  /** Entries are also known by their address. */
  private withoutAddress(path: string): string {
    const root = [this.getBasePathInstant(), storageAddress()].find((address) => path.startsWith(address));

    return root ? decodePath(path.slice(root.length)) : path;
  }

  private addressOf(folder: string): string {
    return (
      this.getBasePathInstant() +
      folder
        .split('/')
        .map((part) => part && `${encodeURIComponent(part)}/`)
        .join('')
    );
  }
}

/** No path leads out of the storage. */
function normalize(path: string): string {
  const parts = path.split('/').filter((part) => part && part !== '.');
  if (parts.includes('..')) {
    throw new FileSystemError(CoreFileErrorCode.Security);
  }

  return parts.join('/');
}

function isNotFound(error: unknown): boolean {
  return (error as { code?: number } | undefined)?.code === CoreFileErrorCode.NotFound;
}

function getMetadata(entry: Entry): Promise<Metadata> {
  return new Promise((resolve, reject) => entry.getMetadata(resolve, reject));
}

async function listEntries(folder: DirectoryEntry): Promise<CoreFileSystemEntry[]> {
  const reader = folder.createReader();
  const entries: CoreFileSystemEntry[] = [];

  // A large folder comes in several batches.
  for (;;) {
    const batch = await new Promise<Entry[]>((resolve, reject) => reader.readEntries(resolve, reject));
    if (!batch.length) {
      return entries;
    }
    entries.push(...(batch as CoreFileSystemEntry[]));
  }
}
