import { Injectable, inject } from '@angular/core';

import type { CoreAttachment, CoreSiteFile } from '@classes/attachment';
import { CoreNetworkError } from '@classes/errors';
import { CoreFileProvider } from '@providers/file';
import { CoreSitesProvider } from '@providers/sites';

import type { CoreFileUploadResult } from '../server';

/** What a feature keeps with its offline data of an attachment list. The new files themselves lie in a folder of it. */
export interface CoreStoredAttachments {
  /** Files of the site that stay in the list. */
  online: CoreSiteFile[];
  /** How many new files wait on the device. */
  offline: number;
}

export interface CoreFileUploadOptions {
  /** How much of all files has been sent, in bytes. */
  onProgress?(loaded: number, total: number): void;
  signal?: AbortSignal;
  /** An answer may get lost on the way: by this id the site knows a file that its area holds already. */
  uploadid?: string;
}

interface UploadArea {
  itemid: number;
  /** The site, and the files that lay there before. */
  key: string;
  /** The files that may lie there by now, and whether each of them is known to. */
  tried: Map<CoreAttachment, boolean>;
}

/** A short gap in the connection doesn't end an upload. The pauses are in milliseconds. */
const PAUSES = [1000, 4000, 15000];
/** In bytes. */
const PART = 4194304;

/** Sends, keeps and tidies up the attachment lists of forms. */
@Injectable({ providedIn: 'root' })
export class CoreFileUploaderProvider {
  private readonly file = inject(CoreFileProvider);
  private readonly sites = inject(CoreSitesProvider);
  /** By the list that belongs into the area. */
  private readonly unfinished = new WeakMap<CoreAttachment[], UploadArea>();

  /** Deletes the copies of the files that the user chose during this edit. Nobody waits for it. */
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
   * Brings a whole attachment list to the site: sends what is new, and keeps what lies there already. When the
   * connection has broken, the next try with the same list sends only what is missing.
   *
   * @returns The id of the area that holds the files until a function of the site takes them.
   */
  async uploadFiles(
    files: CoreAttachment[],
    siteId = this.sites.getCurrentSiteId(),
    options: CoreFileUploadOptions = {},
  ): Promise<number> {
    const area = await this.getArea(files, siteId);
    const added = files.filter(({ name }) => name);
    const sizes = await Promise.all(added.map(({ fullPath }) => this.file.getFileSize(fullPath!)));
    const total = sizes.reduce((sum, size) => sum + size, 0);
    let sent = 0;

    try {
      for (const [index, file] of added.entries()) {
        if (!area.tried.get(file)) {
          area.tried.set(file, false);
          await this.uploadFile(await this.getContent(file), file.name!, area.itemid, siteId, {
            signal: options.signal,
            uploadid: file.fullPath,
            onProgress: (loaded) => options.onProgress?.(sent + Math.min(loaded, sizes[index]), total),
          });
          area.tried.set(file, true);
        }
        sent += sizes[index];
      }
      this.unfinished.delete(files);
    } catch (error) {
      if (!(error instanceof CoreNetworkError)) {
        this.unfinished.delete(files);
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
    const params = { itemid: String(itemid), filename, uploadid: options.uploadid ?? crypto.randomUUID() };

    for (let attempt = 0; ; attempt++) {
      try {
        return await site.uploadFile<CoreFileUploadResult>(content, params, options);
      } catch (error) {
        if (!(error instanceof CoreNetworkError) || attempt >= PAUSES.length) {
          throw error;
        }
        await new Promise<unknown>((resolve) => {
          setTimeout(resolve, PAUSES[attempt]);
          options.signal?.addEventListener('abort', resolve);
        });
      }
    }
  }

  /**
   * Keeps an attachment list on the device until it can be sent. The folder then holds the list's new files only; when
   * there is no space for them, it stays as it was.
   */
  async storeFilesToUpload(folder: string, files: CoreAttachment[]): Promise<CoreStoredAttachments> {
    const kept = new Set(files.filter(({ name, offline }) => name && offline).map(({ name }) => name));
    const added = files.filter(({ name, offline }) => name && !offline);
    const incoming = `${folder}.incoming`;

    try {
      for (const [index, { name, fullPath }] of added.entries()) {
        await this.file.copyFile(fullPath!, `${incoming}/${index}/${name}`);
      }
      const stored = await this.file.getDirectoryContents(folder).catch(() => []);
      const dropped = stored.filter(({ name }) => !kept.has(name));
      await Promise.all(dropped.map(({ name }) => this.file.removeFile(`${folder}/${name}`)));

      for (const [index, { name }] of added.entries()) {
        const free = await this.file.getUniqueNameInFolder(folder, name!);
        await this.file.moveFile(`${incoming}/${index}/${name}`, `${folder}/${free}`);
      }
    } finally {
      await this.file.removeDir(incoming).catch(() => undefined);
    }

    return { online: files.filter(({ name }) => !name), offline: kept.size + added.length };
  }

  /** The list that `storeFilesToUpload` has kept, for showing, editing and sending it. */
  async getStoredFiles(folder: string, stored: CoreStoredAttachments | null | undefined): Promise<CoreAttachment[]> {
    const entries = stored?.offline ? await this.file.getDirectoryContents(folder) : [];

    return [...(stored?.online ?? []), ...entries.map((entry) => Object.assign(entry, { offline: true }))];
  }

  private async getArea(files: CoreAttachment[], siteId: string): Promise<UploadArea> {
    const site = await this.sites.getSite(siteId);
    const fileurls = files.flatMap(({ name, fileurl }) => (!name && fileurl ? [fileurl] : []));
    const key = JSON.stringify([site.getId(), fileurls]);
    const known = this.unfinished.get(files);
    // A file that the user has taken out since must not arrive.
    if (known?.key === key && [...known.tried.keys()].every((file) => files.includes(file))) {
      return known;
    }
    const { itemid } = await site.write('core_files_create_draft_area', { fileurls });
    const area = { itemid, key, tried: new Map() };
    this.unfinished.set(files, area);

    return area;
  }

  private async getContent({ fullPath }: CoreAttachment): Promise<Blob> {
    const entry = await this.file.getFile(fullPath!);
    const file = await new Promise<File>((resolve, reject) => entry.file(resolve as (file: unknown) => void, reject));

    return file instanceof Blob ? file : takeOver(file);
  }
}

/** A device has files of its own kind. Read as a whole, a film would not fit into the web view's memory. */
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
