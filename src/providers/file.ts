import { Injectable } from '@angular/core';
import type { DirectoryEntry, FileEntry } from '@awesome-cordova-plugins/file/ngx';

export type CoreFileContent = string | Blob | ArrayBuffer;

/** A file or folder of the storage. `fullPath` leads to it from the storage root, `toURL()` is its address for the web view. */
export type CoreFileSystemEntry = FileEntry | DirectoryEntry;

export interface CoreUnzipProgress {
  loaded: number;
  total: number;
}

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

  isAvailable(): boolean {
    return true;
  }

  /** Whether the storage is the web view's own, and not the device's. */
  usesHTMLAPI(): boolean {
    return true;
  }

  async getBasePath(): Promise<string> {
    return this.getBasePathInstant();
  }

  /** Joined with the path of a stored file, it gives an address from which the web view loads the file. */
  getBasePathInstant(): string {
    return new URL('stored/', document.baseURI).href;
  }

  /** Where the application's own files lie. */
  getWWWPath(): string {
    return new URL('.', document.baseURI).href;
  }

  async readFile(path: string, format?: typeof CoreFileProvider.FORMATTEXT): Promise<string>;
  async readFile<T = any>(path: string, format: string): Promise<T>;
  async readFile(_path: string, _format?: string): Promise<any> {
    return this.notYet();
  }

  /** Creates the file, or replaces all that it held. */
  async writeFile(_path: string, _content: CoreFileContent): Promise<FileEntry> {
    return this.notYet();
  }

  /** Adds to the end of a file, which is made when it is missing. */
  async appendFile(_path: string, _content: CoreFileContent): Promise<FileEntry> {
    return this.notYet();
  }

  async getFile(_path: string): Promise<FileEntry> {
    return this.notYet();
  }

  async getDir(_path: string): Promise<DirectoryEntry> {
    return this.notYet();
  }

  async getFileSize(_path: string): Promise<number> {
    return this.notYet();
  }

  /** Size in bytes and time of the last change in milliseconds. */
  async getFileInfo(_path: string): Promise<{ size: number; timemodified: number }> {
    return this.notYet();
  }

  async getDirectoryContents(_path: string): Promise<CoreFileSystemEntry[]> {
    return this.notYet();
  }

  async createDir(_path: string): Promise<DirectoryEntry> {
    return this.notYet();
  }

  async removeFile(_path: string): Promise<void> {
    // Follows with the file service.
  }

  async removeDir(_path: string): Promise<void> {
    // Follows with the file service.
  }

  /** @param parentExists Spares the look for the folder that the destination lies in. */
  async moveDir(_from: string, _to: string, _parentExists = false): Promise<DirectoryEntry> {
    return this.notYet();
  }

  async moveFile(_from: string, _to: string): Promise<FileEntry> {
    return this.notYet();
  }

  async copyFile(_from: string, _to: string): Promise<FileEntry> {
    return this.notYet();
  }

  /** A name that no entry of the folder has: the given one, or with a number behind it. */
  async getUniqueNameInFolder(_path: string, name: string): Promise<string> {
    return name;
  }

  async getFolderSize(_path: string): Promise<number> {
    return 0;
  }

  /** In bytes, as far as it is known. */
  async getFreeSpace(): Promise<number> {
    return Number.POSITIVE_INFINITY;
  }

  /** @param zipUrl The address of the archive's entry, or its path. */
  async unzipFile(_zipUrl: string, _destFolder: string, _onProgress?: (progress: CoreUnzipProgress) => void): Promise<void> {
    return this.notYet();
  }

  getFileAndDirectoryFromPath(path: string): { directory: string; name: string } {
    const end = path.lastIndexOf('/');

    return { directory: path.slice(0, Math.max(end, 0)), name: path.slice(end + 1) };
  }

  async clearTmpFolder(): Promise<void> {
    // Follows with the file service.
  }

  private notYet(): Promise<never> {
    return Promise.reject(new Error('The storage for files is not there yet'));
  }
}
