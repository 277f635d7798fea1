import { Injectable, inject } from '@angular/core';
import type {
  DirectoryEntry,
  DirectoryReader,
  Entry,
  FileEntry,
  FileWriter,
  Flags,
  IFile,
  IWriteOptions,
  RemoveResult,
} from '@awesome-cordova-plugins/file/ngx';

import { CoreFileErrorCode } from '@classes/errors';
import { folderAt, resolveEntry, storageAddress } from '@platform/files/entries';
import { FileSystemError, fileErrorMessage } from '@platform/files/file-error';
import { WebFiles } from '@platform/files/web-files';
import { File } from '@platform/plugins';
import { CoreTextUtilsProvider } from '@providers/utils/text';

type ReadMode = 'Text' | 'DataURL' | 'BinaryString' | 'ArrayBuffer';

const CHUNK_SIZE = 1024 * 1024;

/** The device's file system, over the one of the web view. Paths are addresses of folders. */
@Injectable()
export class FileMock extends File {
  private readonly files = inject(WebFiles);
  private readonly textUtils = inject(CoreTextUtilsProvider);

  constructor() {
    super();
    // The plugin asks the device for them.
    const locations = {
      dataDirectory: storageAddress,
      applicationDirectory: () => new URL('.', document.baseURI).href,
    };
    for (const [name, get] of Object.entries(locations)) {
      Object.defineProperty(this, name, { get });
    }
  }

  override getFreeDiskSpace(): Promise<number> {
    return this.files.getFreeSpace();
  }

  override async checkDir(path: string, dir: string): Promise<boolean> {
    await this.resolveDirectoryUrl(this.textUtils.concatenatePaths(path, dir));

    return true;
  }

  override async createDir(path: string, dirName: string, replace: boolean): Promise<DirectoryEntry> {
    return this.inFolder(path, (parent) => this.getDirectory(parent, dirName, { create: true, exclusive: !replace }));
  }

  override async removeDir(path: string, dirName: string): Promise<RemoveResult> {
    const folder = await this.findFolder(path, dirName);
    await this.call<void>((resolve, reject) => folder.remove(resolve as () => void, reject));

    return { success: true, fileRemoved: folder };
  }

  override async removeRecursively(path: string, dirName: string): Promise<RemoveResult> {
    const folder = await this.findFolder(path, dirName);
    await this.call<void>((resolve, reject) => folder.removeRecursively(resolve as () => void, reject));

    return { success: true, fileRemoved: folder };
  }

  override async moveDir(path: string, dirName: string, newPath: string, newDirName: string): Promise<Entry> {
    const source = await this.findFolder(path, dirName);

    return this.inFolder(newPath, (target) => this.moveMock(source, target, newDirName));
  }

  override async copyDir(path: string, dirName: string, newPath: string, newDirName: string): Promise<Entry> {
    const source = await this.findFolder(path, dirName);

    return this.inFolder(newPath, (target) => this.copyMock(source, target, newDirName));
  }

  override async listDir(path: string, dirName: string): Promise<Entry[]> {
    const folder = await this.findFolder(path, dirName);
    const reader = folder.createReader();
    const entries: Entry[] = [];

    // A large folder comes in several batches.
    for (;;) {
      const batch = await this.readEntriesMock(reader);
      if (!batch.length) {
        return entries;
      }
      entries.push(...batch);
    }
  }

  override async checkFile(path: string, file: string): Promise<boolean> {
    const entry = await this.resolveLocalFilesystemUrl(this.textUtils.concatenatePaths(path, file));
    if (!entry.isFile) {
      throw new FileSystemError(CoreFileErrorCode.WrongType, 'input is not a file');
    }

    return true;
  }

  override async createFile(path: string, fileName: string, replace: boolean): Promise<FileEntry> {
    return this.inFolder(path, (parent) => this.getFile(parent, fileName, { create: true, exclusive: !replace }));
  }

  override async removeFile(path: string, fileName: string): Promise<RemoveResult> {
    const file = await this.findFile(path, fileName);
    await this.call<void>((resolve, reject) => file.remove(resolve as () => void, reject));

    return { success: true, fileRemoved: file };
  }

  override async moveFile(path: string, fileName: string, newPath: string, newFileName = fileName): Promise<Entry> {
    const source = await this.findFile(path, fileName);

    return this.inFolder(newPath, (target) => this.moveMock(source, target, newFileName || fileName));
  }

  override async copyFile(path: string, fileName: string, newPath: string, newFileName = fileName): Promise<Entry> {
    const source = await this.findFile(path, fileName);

    return this.inFolder(newPath, (target) => this.copyMock(source, target, newFileName || fileName));
  }

  override async writeFile(
    path: string,
    fileName: string,
    content: string | Blob | ArrayBuffer,
    options: IWriteOptions = {},
  ): Promise<FileEntry> {
    const flags = { create: !options.append, exclusive: !options.replace };
    const file = await this.inFolder(path, (parent) => this.getFile(parent, fileName, flags));

    return this.writeFileEntryMock(file, content, options);
  }

  override async writeExistingFile(path: string, fileName: string, content: string | Blob): Promise<void> {
    const file = await this.findFile(path, fileName);
    await this.writeFileEntryMock(file, content, {});
  }

  override readAsText(path: string, file: string): Promise<string> {
    return this.readFileMock<string>(path, file, 'Text');
  }

  override readAsDataURL(path: string, file: string): Promise<string> {
    return this.readFileMock<string>(path, file, 'DataURL');
  }

  override readAsBinaryString(path: string, file: string): Promise<string> {
    return this.readFileMock<string>(path, file, 'BinaryString');
  }

  override readAsArrayBuffer(path: string, file: string): Promise<ArrayBuffer> {
    return this.readFileMock<ArrayBuffer>(path, file, 'ArrayBuffer');
  }

  override async resolveLocalFilesystemUrl(fileUrl: string): Promise<Entry> {
    try {
      return await resolveEntry(this.files, fileUrl);
    } catch (error) {
      this.fillErrorMessageMock(error);
      throw error;
    }
  }

  override async resolveDirectoryUrl(directoryUrl: string): Promise<DirectoryEntry> {
    const entry = await this.resolveLocalFilesystemUrl(directoryUrl);
    if (!entry.isDirectory) {
      throw new FileSystemError(CoreFileErrorCode.WrongType, 'input is not a directory');
    }

    return entry as DirectoryEntry;
  }

  override getDirectory(directoryEntry: DirectoryEntry, directoryName: string, flags: Flags): Promise<DirectoryEntry> {
    return this.call((resolve, reject) =>
      directoryEntry.getDirectory(withSpaces(directoryName), flags, resolve, reject),
    );
  }

  override getFile(directoryEntry: DirectoryEntry, fileName: string, flags: Flags): Promise<FileEntry> {
    return this.call((resolve, reject) => directoryEntry.getFile(withSpaces(fileName), flags, resolve, reject));
  }

  async readFileMock<T extends string | ArrayBuffer>(path: string, name: string, mode: ReadMode): Promise<T> {
    const entry = await this.findFile(path, name);

    return new Promise<T>((resolve, reject) => {
      const reader = new FileReader();
      reader.onloadend = (): void => {
        // An empty file has an empty text as its result.
        if (reader.result !== undefined && reader.result !== null) {
          resolve(reader.result as T);
        } else {
          reject(reader.error ?? { code: null, message: 'READER_ONLOADEND_ERR' });
        }
      };
      entry.file((file: IFile) => reader[`readAs${mode}`](file as unknown as Blob), reject);
    });
  }

  /** The entries that one read of the reader gives; none when there are no more. */
  readEntriesMock(reader: DirectoryReader): Promise<Entry[]> {
    return this.call((resolve, reject) => reader.readEntries(resolve, reject));
  }

  copyMock(source: Entry, destination: DirectoryEntry, newName: string): Promise<Entry> {
    return this.call((resolve, reject) => source.copyTo(destination, withSpaces(newName), resolve, reject));
  }

  moveMock(source: Entry, destination: DirectoryEntry, newName: string): Promise<Entry> {
    return this.call((resolve, reject) => source.moveTo(destination, withSpaces(newName), resolve, reject));
  }

  async writeFileEntryMock(
    entry: FileEntry,
    content: string | Blob | ArrayBuffer,
    options: IWriteOptions,
  ): Promise<FileEntry> {
    const writer = await this.createWriterMock(entry);

    if (options.append) {
      writer.seek(writer.length);
    }
    // Whatever the file held behind a shorter new content must not stay.
    const size = options.truncate ?? (options.append ? undefined : 0);
    if (size !== undefined && size !== writer.length) {
      await this.written(writer, () => writer.truncate(size));
    }
    await this.writeMock(writer, content);

    return entry;
  }

  createWriterMock(entry: FileEntry): Promise<FileWriter> {
    return this.call((resolve, reject) => entry.createWriter(resolve, reject));
  }

  writeMock(writer: FileWriter, content: string | Blob | ArrayBuffer): Promise<void> {
    return typeof content === 'string'
      ? this.written(writer, () => writer.write(content))
      : this.writeFileInChunksMock(writer, content);
  }

  /** A large content never goes to the disk in one piece. */
  async writeFileInChunksMock(writer: FileWriter, content: Blob | ArrayBuffer): Promise<void> {
    const size = content instanceof Blob ? content.size : content.byteLength;
    let written = 0;

    do {
      const chunk = size > CHUNK_SIZE ? content.slice(written, written + CHUNK_SIZE) : content;
      await this.written(writer, () => writer.write(chunk));
      written += CHUNK_SIZE;
    } while (written < size);
  }

  /** Errors of the device's file system have numbers only. */
  fillErrorMessageMock(error: any): void {
    if (error && !error.message) {
      try {
        error.message = fileErrorMessage(error.code) ?? '';
      } catch {
        // Some errors can't be written to.
      }
    }
  }

  private findFile(path: string, name: string): Promise<FileEntry> {
    return this.inFolder(path, (parent) => this.getFile(parent, name, { create: false }));
  }

  private findFolder(path: string, name: string): Promise<DirectoryEntry> {
    return this.inFolder(path, (parent) => this.getDirectory(parent, name, { create: false }));
  }

  /** Work in a folder that isn't one fails by itself. Only then is there a look at what the path leads to, for the error. */
  private async inFolder<T>(path: string, work: (folder: DirectoryEntry) => Promise<T>): Promise<T> {
    try {
      return await work(folderAt(this.files, path));
    } catch (error) {
      await this.resolveDirectoryUrl(path);
      throw error;
    }
  }

  /** Waits for the end of a write. The writer notifies it after an error too. */
  private written(writer: FileWriter, write: () => void): Promise<void> {
    return new Promise((resolve, reject) => {
      writer.onerror = () => reject(writer.error);
      writer.onwriteend = () => resolve();
      write();
    });
  }

  private call<T>(work: (resolve: (value: any) => void, reject: (error: unknown) => void) => void): Promise<T> {
    return new Promise<T>((resolve, reject) =>
      work(resolve, (error) => {
        this.fillErrorMessageMock(error);
        reject(error);
      }),
    );
  }
}

function withSpaces(name: string): string {
  return name.replace(/%20/g, ' ');
}
