import { Injectable, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import type { CoreSite } from '@classes/site';
import { decodePath } from '@platform/files/addresses';
import { addressOf, pathOf, storageAddress } from '@platform/files/entries';
import type { PackageFiles } from '@platform/packages/files.worker';
import type { PackageFolders } from '@platform/packages/places';
import type { FileAnswer, FileRequest } from '@platform/packages/protocol';

import { type CoreMediaOwner, CoreSiteMedia } from '../site-media';

/** Whose package it is, and where its files come from. */
export interface PackageSource {
  siteId: string;
  /** Its address names the package among all others. */
  folder: string;
  /** Below the folder, as in an address. */
  page: string;
  author: string;
  /** Of a stored one. */
  folders?: PackageFolders;
  /** Answers for the files until the signal comes. */
  serve(port: MessagePort, signal: AbortSignal): void;
}

export interface PackageSourceOptions {
  /** Path of what the package may read, or its address on the site, when that is more than the folder of the page. */
  folder?: string;
  /** What the site says of its files: an older copy on the device doesn't take the place of any of them. */
  files?: CoreSiteFile[];
  /**
   * Further folders of a stored package, by the paths at which it finds them below its own: such as
   * `{ 'libraries/Text': 'sites/…/Text-1.2', player: 'assets/player' }`. It gets nothing that lies beside them.
   */
  folders?: PackageFolders;
  /**
   * Pages of one author share an origin: they can run at once, reach one another, and find what they have stored. Without
   * it, a stored package is an author, and so is every single page. Only for what the same people answer for.
   */
  author?: string;
  /** Whose page it is when it isn't stored. */
  site?: CoreSite;
  owner?: CoreMediaOwner;
}

const STORED_PACKAGE = /^sites\/([^/]+)\/(?!filepool\/)[^/]+\/[^/]+(?=\/)/;
/** Each version of a package has a folder of its own. */
const VERSION = /-[0-9a-f]{12}$/;

/** Finds the files of packages, and hands out those that belong to one. */
@Injectable({ providedIn: 'root' })
export class CorePackageSources {
  private readonly media = inject(CoreSiteMedia);

  /** Nothing when nobody answers for the page. */
  find(
    address: string,
    { site, owner, folder, folders, files = [], author }: PackageSourceOptions,
  ): PackageSource | undefined {
    const [, siteId] = address.startsWith(storageAddress()) ? (/^sites\/([^/]+)\//.exec(pathOf(address)) ?? []) : [];
    const root = siteId && (folder ?? STORED_PACKAGE.exec(pathOf(address))?.[0]);

    if (root) {
      const path = address.slice(storageAddress().length).split('/');

      return {
        siteId,
        folder: `${addressOf(root)}/`,
        page: path.slice(root.split('/').length).join('/'),
        // What it has stored is there for its next version.
        author: author ?? root.replace(VERSION, ''),
        folders: { ...folders, '': root },
        serve: (port, signal) => serveFolders({ ...folders, '': root }, port, signal),
      };
    }
    if (siteId) {
      const source = sourceBeside(address, siteId, () => fetch(address), { author, isAlone: true });

      return { ...source, folders: { '': pathOf(address) } };
    }
    if (!site) {
      return undefined;
    }

    // A site may add something to the addresses that the links in a package leave out, such as "?forcedownload=1".
    const times = new Map(
      files.map(({ fileurl, timemodified }) => [plainAddress(fileurl!.split(/[?#]/)[0]), timemodified]),
    );
    const load = async (url: string): Promise<Response> => {
      const source = await this.media.getSource(url, { ...owner, siteId: site.getId() }, times.get(url));

      return source.startsWith(storageAddress()) ? fetch(source) : site.fetch(url, { cache: 'no-cache' });
    };

    return sourceBeside(plainAddress(address), site.getId(), load, {
      author,
      folder: folder && plainAddress(folder),
    });
  }
}

export function applicationAddress(): string {
  return new URL('.', document.baseURI).href;
}

/** A site reads `a%2Fb` as `a/b`, so the folder of a file only shows when nothing is hidden in its address. */
function plainAddress(address: string): string {
  const url = new URL(address);
  url.pathname = encodePath(decodePath(url.pathname));

  return url.href;
}

function encodePath(path: string): string {
  return path.split('/').map(encodeURIComponent).join('/');
}

function serveFolders(folders: PackageFolders, port: MessagePort, signal: AbortSignal): void {
  const worker = new Worker(new URL('../../platform/packages/files.worker', import.meta.url), { type: 'module' });
  worker.postMessage({ folders, application: applicationAddress() } satisfies PackageFiles, [port]);
  signal.addEventListener('abort', () => worker.terminate());
}

/** The files come one by one: those that lie beside the page and below it. */
function sourceBeside(
  address: string,
  siteId: string,
  load: (url: string) => Promise<Response>,
  options: { author?: string; folder?: string; isAlone?: boolean },
): PackageSource {
  const [own] = address.split(/[?#]/);
  const beside = new URL('.', address);
  const folder = options.folder ?? beside.href;
  // The files beside it have nothing to do with the page.
  const isAlone = options.isAlone ?? beside.pathname.endsWith('/pluginfile/');
  const find = async (path: string): Promise<Blob | null> => {
    const url = new URL(encodePath(path), folder).href;
    const response = (isAlone ? url === own : url.startsWith(folder)) ? await load(url) : undefined;

    return response?.ok ? response.blob() : null;
  };

  return {
    siteId,
    folder,
    page: address.slice(folder.length),
    author: options.author ?? options.folder ?? own,
    serve: (port) => {
      port.onmessage = async ({ data: { id, path, isAddress } }: MessageEvent<FileRequest>): Promise<void> => {
        const file = isAddress ? null : await find(path).catch(() => null);
        port.postMessage({ id, file } satisfies FileAnswer);
      };
    },
  };
}
