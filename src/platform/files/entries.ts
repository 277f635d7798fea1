import type {
  DirectoryEntry,
  DirectoryReader,
  Entry,
  FileEntry,
  FileError,
  FileSystem,
  FileWriter,
  Flags,
  IFile,
  Metadata,
} from '@awesome-cordova-plugins/file/ngx';

import { CoreFileErrorCode } from '@classes/errors';

import { isDevice } from '../environment';
import { STORED_PREFIX, decodePath } from './addresses';
import { FileSystemError } from './file-error';
import { type WebFiles, partsOf } from './web-files';

type Success<T> = (value: T) => void;
type Failure = (error: FileError) => void;

/** What the device's bridge and its plugin for files put into the page. */
interface DeviceWindow {
  cordova: { file: { dataDirectory: string } };
  /** Only on iOS. */
  WkWebView?: { convertFilePath(address: string): string };
}

/** Entries that a directory reader gives at once. */
const BATCH = 100;

/**
 * The interface of files and folders that device plugins have, with its callbacks, over the web view's own file system.
 * An entry is a path: it can be made without looking at the disk.
 */
abstract class WebEntry {
  abstract readonly isFile: boolean;
  abstract readonly isDirectory: boolean;
  readonly name: string;
  /** From the storage root, with a "/" in front. */
  readonly fullPath: string;
  readonly path: string;

  constructor(
    readonly files: WebFiles,
    path: string,
  ) {
    const parts = partsOf(path);
    this.path = parts.join('/');
    this.name = parts[parts.length - 1] ?? '';
    this.fullPath = `/${this.path}`;
  }

  get filesystem(): FileSystem {
    return {
      name: 'persistent',
      root: new WebDirectoryEntry(this.files, '') as unknown as DirectoryEntry,
      toJSON: () => 'persistent',
      encodeURIPath: encodePath,
    };
  }

  get nativeURL(): string {
    return this.toURL();
  }

  toURL(): string {
    return addressOf(this.path) + (this.isDirectory && this.path ? '/' : '');
  }

  toInternalURL(): string {
    return this.toURL();
  }

  getMetadata(success: Success<Metadata>, failure?: Failure): void {
    answer(
      this.isFile
        ? this.files
            .read(this.path)
            .then((file) => ({ size: file.size, modificationTime: new Date(file.lastModified) }))
        : this.files.getFolder(this.path).then(() => ({ size: 0, modificationTime: new Date(0) })),
      success,
      failure,
    );
  }

  setMetadata(_success: Success<Metadata>, failure?: Failure): void {
    answer(Promise.reject(new FileSystemError(CoreFileErrorCode.NoModificationAllowed)), undefined, failure);
  }

  moveTo(parent: DirectoryEntry, newName?: string, success?: Success<Entry>, failure?: Failure): void {
    const target = childPath(parent, newName || this.name);
    answer(
      this.files.move(this.path, target).then(() => this.at(target)),
      success,
      failure,
    );
  }

  copyTo(parent: DirectoryEntry, newName?: string, success?: Success<Entry>, failure?: Failure): void {
    const target = childPath(parent, newName || this.name);
    answer(
      this.files.copy(this.path, target).then(() => this.at(target)),
      success,
      failure,
    );
  }

  remove(success?: Success<void>, failure?: Failure): void {
    answer(this.files.remove(this.path), success, failure);
  }

  getParent(success: Success<DirectoryEntry>, failure?: Failure): void {
    const parent = partsOf(this.path).slice(0, -1).join('/');
    answer(Promise.resolve(new WebDirectoryEntry(this.files, parent) as unknown as DirectoryEntry), success, failure);
  }

  protected abstract at(path: string): Entry;
}

export class WebDirectoryEntry extends WebEntry {
  readonly isFile = false;
  readonly isDirectory = true;

  createReader(): DirectoryReader {
    return new WebDirectoryReader(this) as unknown as DirectoryReader;
  }

  getFile(path: string, flags?: Flags, success?: Success<FileEntry>, failure?: Failure): void {
    const target = childPath(this, path);
    answer(
      this.files.getFile(target, flags).then(() => new WebFileEntry(this.files, target) as unknown as FileEntry),
      success,
      failure,
    );
  }

  getDirectory(path: string, flags?: Flags, success?: Success<DirectoryEntry>, failure?: Failure): void {
    const target = childPath(this, path);
    answer(
      this.files.getFolder(target, flags).then(() => this.at(target)),
      success,
      failure,
    );
  }

  removeRecursively(success?: Success<void>, failure?: Failure): void {
    answer(this.files.remove(this.path, true), success, failure);
  }

  protected at(path: string): DirectoryEntry {
    return new WebDirectoryEntry(this.files, path) as unknown as DirectoryEntry;
  }
}

export class WebFileEntry extends WebEntry {
  readonly isFile = true;
  readonly isDirectory = false;

  createWriter(success: Success<FileWriter>, failure?: Failure): void {
    answer(
      this.files
        .read(this.path)
        .then(({ size }) => new WebFileWriter(this.files, this.path, size) as unknown as FileWriter),
      success,
      failure,
    );
  }

  file(success: Success<IFile>, failure?: Failure): void {
    answer(this.files.read(this.path) as unknown as Promise<IFile>, success, failure);
  }

  protected at(path: string): FileEntry {
    return new WebFileEntry(this.files, path) as unknown as FileEntry;
  }
}

class WebDirectoryReader {
  readonly localURL: string;
  hasReadEntries = false;
  private entries?: Promise<Entry[]>;

  constructor(private readonly folder: WebDirectoryEntry) {
    this.localURL = folder.toURL();
  }

  /** Gives the next entries; an empty list says that there are no more. */
  readEntries(success: Success<Entry[]>, failure?: Failure): void {
    const { files, path } = this.folder;
    this.entries ??= files
      .list(path)
      .then((items) =>
        items.map(
          ({ name, isFile }) =>
            new (isFile ? WebFileEntry : WebDirectoryEntry)(files, `${path}/${name}`) as unknown as Entry,
        ),
      );
    this.hasReadEntries = true;
    answer(
      this.entries.then((entries) => entries.splice(0, BATCH)),
      success,
      failure,
    );
  }
}

/** Writes into a file. What has been written can be read once the end of the write is notified. */
export class WebFileWriter {
  static readonly INIT = 0;
  static readonly WRITING = 1;
  static readonly DONE = 2;

  readyState = WebFileWriter.INIT;
  position = 0;
  error: unknown = null;
  onwritestart?: Success<unknown>;
  onwrite?: Success<unknown>;
  onwriteend?: Success<unknown>;
  onerror?: Success<unknown>;

  constructor(
    private readonly files: WebFiles,
    private readonly path: string,
    public length: number,
  ) {}

  write(data: ArrayBuffer | Blob | string): void {
    const content = typeof data === 'string' ? new Blob([data]) : data;
    const size = content instanceof Blob ? content.size : content.byteLength;

    this.run(async () => {
      // Into an empty file the web view writes by itself, many files at once.
      if (this.length === 0) {
        await this.files.write(this.path, content);
      } else {
        await this.files.writeAt(this.path, this.position, content);
      }
      this.position += size;
      this.length = Math.max(this.length, this.position);
    });
  }

  /** A negative offset counts from the end. */
  seek(offset: number): void {
    this.position = Math.min(this.length, Math.max(0, offset < 0 ? this.length + offset : offset));
  }

  truncate(size: number): void {
    this.run(async () => {
      await this.files.truncate(this.path, size);
      this.length = size;
      this.position = Math.min(this.position, size);
    });
  }

  private run(work: () => Promise<void>): void {
    if (this.readyState === WebFileWriter.WRITING) {
      throw new FileSystemError(CoreFileErrorCode.InvalidState);
    }
    this.readyState = WebFileWriter.WRITING;
    this.error = null;

    void work()
      .catch((error) => (this.error = error))
      .then(() => {
        this.readyState = WebFileWriter.DONE;
        const event = { target: this };
        if (this.error) {
          this.onerror?.(event);
        } else {
          this.onwrite?.(event);
        }
        this.onwriteend?.(event);
      });
  }
}

/** Where the web view loads the stored files from. On a device its plugin serves them. */
export function storageAddress(): string {
  const device = isDevice() && (window as unknown as DeviceWindow);
  if (device) {
    return (
      device.WkWebView?.convertFilePath(device.cordova.file.dataDirectory) ?? `${location.origin}/__cdvfile_files__/`
    );
  }

  return new URL(STORED_PREFIX, globalThis.document?.baseURI ?? 'http://localhost/').href;
}

export function addressOf(path: string): string {
  return storageAddress() + encodePath(path);
}

/** The path behind an address, or behind a path that was joined to the address of the storage as it is. */
export function pathOf(address: string): string {
  const root = storageAddress();
  if (`${address}/` !== root && !address.startsWith(root)) {
    throw new FileSystemError(CoreFileErrorCode.Encoding);
  }

  return decodePath(address.slice(root.length).replace(/[?#].*$/, ''));
}

/** The folder's entry, without a look whether it is there. */
export function folderAt(files: WebFiles, address: string): DirectoryEntry {
  return new WebDirectoryEntry(files, pathOf(address)) as unknown as DirectoryEntry;
}

export async function resolveEntry(files: WebFiles, address: string): Promise<Entry> {
  const path = pathOf(address);

  return new ((await files.isFile(path)) ? WebFileEntry : WebDirectoryEntry)(files, path) as unknown as Entry;
}

function encodePath(path: string): string {
  return path.split('/').map(encodeURIComponent).join('/');
}

function childPath(parent: unknown, name: string): string {
  return name.startsWith('/') ? name : `${(parent as WebDirectoryEntry).path}/${name}`;
}

function answer<T>(work: Promise<T>, success?: Success<T>, failure?: Failure): void {
  work.then(
    (value) => success?.(value),
    (error) => failure?.(error as FileError),
  );
}
