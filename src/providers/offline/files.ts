import { Injectable, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { WebDatabases } from '@platform/database/web-databases';

import { CoreFileProvider } from '../file';

/** Stores the files of offline work. Each version that adds files has a folder of its own. */
@Injectable({ providedIn: 'root' })
export class CoreOfflineFiles {
  private readonly databases = inject(WebDatabases);
  private readonly file = inject(CoreFileProvider);
  /** Texts with the names of folders that must not be deleted, even if no stored work names them. */
  private readonly uses = new Set<{ text: string }>();

  /** Keeps all folders that the text names while the given function runs. */
  async whileUsed<T>(text: string, work: () => Promise<T>): Promise<T> {
    const release = this.hold(text);
    try {
      return await work();
    } finally {
      release();
    }
  }

  /**
   * Keeps a new folder while its files are being stored. If the user leaves the page meanwhile, the browser asks,
   * because the rest would be lost.
   */
  async whileStored<T>(name: string, work: () => Promise<T>): Promise<T> {
    const ask = (event: Event): void => event.preventDefault();
    globalThis.addEventListener?.('beforeunload', ask);
    try {
      return await this.whileUsed(name, work);
    } finally {
      globalThis.removeEventListener?.('beforeunload', ask);
    }
  }

  /**
   * Keeps the files that a form shows, because it may save them again.
   *
   * @returns A function that ends this.
   */
  use(files: CoreAttachment[]): () => void {
    return this.hold(JSON.stringify(files.map(({ fullPath }) => fullPath)));
  }

  /** Several texts may name the same folder. */
  private hold(text: string): () => void {
    const use = { text };
    this.uses.add(use);

    return () => this.uses.delete(use);
  }

  /** Copies new files into the folder of the version, and gives the list with the copies. */
  async copy(files: CoreAttachment[], siteId: string, name: string): Promise<CoreAttachment[]> {
    const copies: CoreAttachment[] = [];
    const folder = `${folderOf(siteId)}/${name}`;
    // Only within one list of the form two files can't have the same name.
    const fields = [...new Set(files.map(({ field }) => field))];
    try {
      for (const file of files) {
        const { field } = file;
        if (!file.name || file.offline) {
          const { fullPath } = file;
          copies.push(file.name ? { name: file.name, fullPath, offline: true, field } : file);
          continue;
        }
        const place = `${folder}/${fields.indexOf(field)}`;
        const free = await this.file.getUniqueNameInFolder(place, file.name);
        await this.file.copyFile(file.fullPath!, `${place}/${free}`);
        copies.push({ name: free, fullPath: `${place}/${free}`, offline: true, field });
      }
    } catch (error) {
      // Otherwise every further attempt would leave more files on the device.
      await this.file.removeDir(folder).catch(() => undefined);
      throw error;
    }

    return copies;
  }

  /**
   * Deletes the folders that no stored work names, once only this tab is open. Most sites have none, and then the work isn't
   * even read.
   */
  async tidy(siteId: string, getTexts: () => Promise<string[]>): Promise<void> {
    const folders = await this.file.getDirectoryContents(folderOf(siteId)).catch(() => []);
    if (!folders.length || (await this.databases.hasOtherTab())) {
      return;
    }
    // Files that are being stored now may be missing in the texts, so they are noted before these are read.
    const uses = [...this.uses];
    const texts = await getTexts();
    const names = [...texts, ...[...uses, ...this.uses].map(({ text }) => text)].join();
    await Promise.all(
      folders
        .filter(({ name }) => !names.includes(name))
        .map(({ name }) => this.file.removeDir(`${folderOf(siteId)}/${name}`).catch(() => undefined)),
    );
  }

  async removeAll(siteId: string): Promise<void> {
    await this.file.removeDir(folderOf(siteId)).catch(() => undefined);
  }
}

/** The folder is outside of the site's other files, which may be deleted to free space. */
function folderOf(siteId: string): string {
  return `offline/${siteId}`;
}
