import { Injectable, inject } from '@angular/core';
import type { DirectoryEntry, FileEntry, IFile } from '@awesome-cordova-plugins/file/ngx';
import type { FileEntry as ZipFileEntry } from '@zip.js/zip.js';

import { CoreFileErrorCode } from '@classes/errors';
import { FileSystemError } from '@platform/files/file-error';
import { LargePieces } from '@platform/files/large-pieces';
import { inParallel } from '@platform/files/web-files';
import { File } from '@platform/plugins';
import type { CoreUnzipProgress } from '@providers/file';
import { CoreUnzipper } from '@providers/unzipper';

/** Unpacks archives, on devices too: the plugin for it may hang there, and report success too early. */
@Injectable()
export class ZipMock extends CoreUnzipper {
  private readonly file = inject(File);

  /** Resolves with 0, as the plugin does. */
  async unzip(
    source: string,
    destination: string,
    onProgress?: (progress: CoreUnzipProgress) => void,
  ): Promise<number> {
    const [{ BlobReader, ZipReader }, archive, target] = await Promise.all([
      import('@zip.js/zip.js/lib/zip-core-native.js'),
      this.file.resolveLocalFilesystemUrl(source),
      this.file.resolveDirectoryUrl(destination),
    ]);
    const reader = new ZipReader(new BlobReader(await contentOf(archive as FileEntry)), {
      // Names that lead out of the folder are refused, and so is content that isn't what the archive says.
      filenameValidation: 'balanced',
      normalizeFilename: (name: string) => name.replace(/\\/g, '/'),
      checkCrc32: true,
      checkOverlappingEntry: true,
      useWebWorkers: false,
    });

    try {
      const entries = await reader.getEntries();
      const files = entries.filter((entry): entry is ZipFileEntry => !entry.directory);
      const total = files.reduce((sum, { uncompressedSize }) => sum + uncompressedSize, 0);
      if (total > (await this.file.getFreeDiskSpace())) {
        throw new FileSystemError(CoreFileErrorCode.QuotaExceeded);
      }

      const folders = new Map<string, Promise<DirectoryEntry>>([['', Promise.resolve(target)]]);
      await Promise.all(
        entries
          .filter(({ directory }) => directory)
          .map(({ filename }) => this.makeFolder(folders, filename.replace(/\/+$/, ''))),
      );

      let loaded = 0;
      await inParallel(files, async (entry) => {
        const end = entry.filename.lastIndexOf('/');
        const folder = await this.makeFolder(folders, entry.filename.slice(0, Math.max(end, 0)));
        await this.writeEntry(entry, folder, entry.filename.slice(end + 1));
        loaded += entry.uncompressedSize;
        onProgress?.({ loaded, total });
      });
    } finally {
      await reader.close();
    }

    return 0;
  }

  private makeFolder(folders: Map<string, Promise<DirectoryEntry>>, path: string): Promise<DirectoryEntry> {
    let folder = folders.get(path);
    if (!folder) {
      const end = path.lastIndexOf('/');
      folder = this.makeFolder(folders, path.slice(0, Math.max(end, 0))).then((parent) =>
        this.file.getDirectory(parent, path.slice(end + 1), { create: true }),
      );
      folders.set(path, folder);
    }

    return folder;
  }

  private async writeEntry(entry: ZipFileEntry, folder: DirectoryEntry, name: string): Promise<void> {
    let started = false;
    const pieces = new LargePieces(async (content) => {
      await this.file.writeFile(
        folder.nativeURL,
        name,
        content,
        started ? { append: true, replace: true } : { replace: true },
      );
      started = true;
    });

    await entry.getData(new WritableStream<Uint8Array>({ write: (piece) => pieces.add(piece) }));
    if (!pieces.isEmpty || !started) {
      await pieces.flush();
    }
  }
}

async function contentOf(entry: FileEntry): Promise<Blob> {
  const file = await new Promise<IFile | Blob>((resolve, reject) => entry.file(resolve, reject));

  // A device has files of its own kind, which nobody else can read.
  return file instanceof Blob ? file : (await fetch(entry.toURL())).blob();
}
