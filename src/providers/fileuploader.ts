import { Injectable, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreFileErrorCode, CoreNetworkError, CoreRefusedError } from '@classes/errors';
import type { CoreFileUploadResult } from '@core/fileuploader/server';

import { CoreFileProvider } from './file';
import { CoreSitesProvider } from './sites';
import { CoreTranslateProvider } from './translate';

export interface CoreFileUploadOptions {
  /** How much of all files has been sent, in bytes. */
  onProgress?(loaded: number, total: number): void;
  signal?: AbortSignal;
  /** Identifies the upload, so that a repeated one isn't stored twice when an answer was lost. */
  uploadid?: string;
  /** The pauses before further attempts, in milliseconds. */
  pauses?: number[];
}

/** The state of uploading a list of files. */
export interface CoreUploadArea {
  itemid: number;
  /** The site, and the files that were there before. */
  key: string;
  /** The files that may have been uploaded, by path, and whether that is certain. */
  tried: Record<string, boolean>;
}

/** Remembers the state of an upload between two attempts. */
export interface CoreUploadMemory {
  get(): CoreUploadArea | undefined;
  set(area?: CoreUploadArea): unknown;
}

/** The pauses before further attempts, in milliseconds, so that a short gap in the connection doesn't end an upload. */
const PAUSES = [1000, 4000, 15000];
/** In bytes. */
const PART = 4194304;

/** Uploads the files of forms, and deletes temporary copies of them. */
@Injectable({ providedIn: 'root' })
export class CoreFileUploaderProvider {
  private readonly file = inject(CoreFileProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  /** Unfinished uploads, by their lists. */
  private readonly unfinished = new WeakMap<CoreAttachment[], CoreUploadArea>();

  /** Deletes the temporary copies of files that the user has chosen. This goes on in the background. */
  clearTmpFiles(files: CoreAttachment[] | null | undefined): void {
    for (const { name, offline, fullPath } of files ?? []) {
      if (name && !offline && fullPath && isTemporary(fullPath)) {
        void this.file.removeFile(fullPath).catch(() => undefined);
      }
    }
  }

  /** Whether the user has added, removed, replaced or renamed a file. */
  haveFilesChanged(before: CoreAttachment[], now: CoreAttachment[]): boolean {
    const key = ({ name, filename, fileurl, fullPath }: CoreAttachment): string =>
      JSON.stringify([name ?? filename, fileurl, fullPath]);

    return before.length !== now.length || before.some((file, index) => key(file) !== key(now[index]));
  }

  /** How many bytes have to be sent for the list; -1 when the size of a file can't be told. */
  async getFilesSize(files: CoreAttachment[]): Promise<number> {
    const added = files.filter(({ name }) => name);
    const sizes = await Promise.all(added.map(({ fullPath }) => this.file.getFileSize(fullPath!))).catch(() => [-1]);

    return sizes.reduce((sum, size) => sum + size, 0);
  }

  /**
   * Uploads a whole list of files: new ones are sent, and files that the site has already are kept. After a broken
   * connection, the next call with the same list only sends what is missing.
   *
   * @param memory Stores the state of the upload, for a list that is kept until a function of the site has taken it.
   * @returns The id of the area that holds the files until then.
   */
  async uploadFiles(
    files: CoreAttachment[],
    siteId = this.sites.getCurrentSiteId(),
    options: CoreFileUploadOptions = {},
    memory?: CoreUploadMemory,
  ): Promise<number> {
    const { get, set } = memory ?? this.memoryOf(files);
    const added = files.filter(({ name }) => name);
    const area = await this.getArea(files, siteId, get());
    await set(area);
    const sizes = await Promise.all(added.map((file) => this.getSizeToSend(file)));
    const total = sizes.reduce((sum, size) => sum + size, 0);
    let sent = 0;

    try {
      for (const [index, file] of added.entries()) {
        if (!area.tried[file.fullPath!]) {
          await this.uploadFile(await this.getContent(file), file.name!, area.itemid, siteId, {
            signal: options.signal,
            uploadid: file.fullPath,
            // A stored list is tried again later, so nobody has to wait for many attempts now.
            pauses: memory ? PAUSES.slice(0, 1) : PAUSES,
            onProgress: (loaded) => options.onProgress?.(sent + Math.min(loaded, sizes[index]), total),
          });
          area.tried[file.fullPath!] = true;
          await set(area);
        }
        sent += sizes[index];
      }
      if (!memory) {
        this.unfinished.delete(files);
      }
    } catch (error) {
      if (!(error instanceof CoreNetworkError)) {
        await set();
      }
      throw error;
    }

    return area.itemid;
  }

  /** @param itemid The area to add it to; 0 for a new one. */
  async uploadFile(
    content: Blob,
    filename: string,
    itemid = 0,
    siteId?: string,
    options: CoreFileUploadOptions = {},
  ): Promise<CoreFileUploadResult> {
    const site = await this.sites.getSite(siteId);
    const { pauses = PAUSES } = options;
    const params = { itemid: String(itemid), filename, uploadid: options.uploadid ?? crypto.randomUUID() };

    for (let attempt = 0; ; attempt++) {
      try {
        return await site.uploadFile<CoreFileUploadResult>(content, params, options);
      } catch (error) {
        if (error instanceof CoreRefusedError) {
          // It may be one of many.
          error.message = `${filename}: ${error.message}`;
        }
        if (!(error instanceof CoreNetworkError) || attempt >= pauses.length) {
          throw error;
        }
        await new Promise<unknown>((resolve) => {
          setTimeout(resolve, pauses[attempt]);
          options.signal?.addEventListener('abort', resolve);
        });
      }
    }
  }

  /** Gives the size of a file. A file that no longer exists ends the upload, because trying again wouldn't help. */
  private async getSizeToSend({ name, fullPath }: CoreAttachment): Promise<number> {
    try {
      return await this.file.getFileSize(fullPath!);
    } catch (error) {
      if ((error as { code?: number }).code === CoreFileErrorCode.NotFound) {
        throw new CoreRefusedError('filegone', this.translate.instant('core.fileuploader.filegone', { $a: name }));
      }
      throw error;
    }
  }

  private memoryOf(files: CoreAttachment[]): CoreUploadMemory {
    return {
      get: () => this.unfinished.get(files),
      set: (area) => (area ? this.unfinished.set(files, area) : this.unfinished.delete(files)),
    };
  }

  private async getArea(files: CoreAttachment[], siteId: string, known?: CoreUploadArea): Promise<CoreUploadArea> {
    const site = await this.sites.getSite(siteId);
    const fileurls = files.flatMap(({ name, fileurl }) => (!name && fileurl ? [fileurl] : []));
    const key = JSON.stringify([site.getId(), fileurls]);
    const paths = files.flatMap(({ name, fullPath }) => (name ? [fullPath!] : []));
    const tried = Object.fromEntries(paths.map((path) => [path, false]));
    // An unfinished upload isn't continued when it holds a file that the user has removed since.
    if (known?.key === key && Object.keys(known.tried).every((path) => path in tried)) {
      return { ...known, tried: { ...tried, ...known.tried } };
    }
    const { itemid } = await site.call('core_files_create_draft_area', { fileurls });

    return { itemid, key, tried };
  }

  private async getContent({ fullPath }: CoreAttachment): Promise<Blob> {
    const entry = await this.file.getFile(fullPath!);
    const file = await new Promise<File>((resolve, reject) => entry.file(resolve as (file: unknown) => void, reject));

    return file instanceof Blob ? file : takeOver(file);
  }
}

/** Makes a blob of a file of the device. The plugin reads files as a whole, and a film would not fit into memory. */
async function takeOver(file: File): Promise<Blob> {
  const parts: Blob[] = [];
  for (let start = 0; start < file.size; start += PART) {
    parts.push(new Blob([await read(file.slice(start, start + PART))]));
  }

  return new Blob(parts, { type: file.type });
}

function read(file: Blob): Promise<ArrayBuffer> {
  const reader: FileReader & { __zone_symbol__originalInstance?: FileReader } = new FileReader();
  // What wraps the reader hides the plugin's events.
  const target = reader.__zone_symbol__originalInstance ?? reader;

  return new Promise((resolve, reject) => {
    target.onload = () => resolve(target.result as ArrayBuffer);
    target.onerror = () => reject(target.error);
    target.readAsArrayBuffer(file);
  });
}

function isTemporary(path: string): boolean {
  return path.replace(/^\/+/, '').startsWith(`${CoreFileProvider.TMPFOLDER}/`);
}
