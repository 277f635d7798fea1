import { Injectable, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';

import { CoreFileProvider } from '../file';

/** Keeps the files of offline work: a folder for each version that brings new ones. */
@Injectable({ providedIn: 'root' })
export class CoreOfflineFiles {
  private readonly file = inject(CoreFileProvider);
  /** Each names folders that must stay, though no stored work speaks of them yet or any more. */
  private readonly uses = new Set<{ text: string }>();

  /** While the work runs, no folder is deleted whose name is in the text. */
  async whileUsed<T>(text: string, work: () => Promise<T>): Promise<T> {
    const release = this.hold(text);
    try {
      return await work();
    } finally {
      release();
    }
  }

  /** For what is being stored under a new name. Whoever leaves the page meanwhile is asked: the rest would be lost. */
  async whileStored<T>(name: string, work: () => Promise<T>): Promise<T> {
    const ask = (event: Event): void => event.preventDefault();
    globalThis.addEventListener?.('beforeunload', ask);
    try {
      return await this.whileUsed(name, work);
    } finally {
      globalThis.removeEventListener?.('beforeunload', ask);
    }
  }

  /** @returns Ends what the form needs that shows them: it may save them again. */
  use(files: CoreAttachment[]): () => void {
    return this.hold(JSON.stringify(files.map(({ fullPath }) => fullPath)));
  }

  /** Two of them may name the same. */
  private hold(text: string): () => void {
    const use = { text };
    this.uses.add(use);

    return () => this.uses.delete(use);
  }

  /** The list with copies in place of what may be deleted with its form. */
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
      // What is there already would fill the device at each further try.
      await this.file.removeDir(folder).catch(() => undefined);
      throw error;
    }

    return copies;
  }

  /** Deletes what none of the texts names. Most work has no files, and then they are not even asked for. */
  async tidy(siteId: string, getTexts: () => Promise<string[]>): Promise<void> {
    const folders = await this.file.getDirectoryContents(folderOf(siteId)).catch(() => []);
    if (!folders.length) {
      return;
    }
    // What is being stored at this moment may miss in the texts, and be no use any more once they are there.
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

/** Not among the site's other files, which may be deleted to free space. */
function folderOf(siteId: string): string {
  return `offline/${siteId}`;
}
