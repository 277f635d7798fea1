import { Injectable, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreError } from '@classes/errors';
import { hashText } from '@classes/hash';
import { CoreSite } from '@classes/site';
import { CoreConstants, hasStoredCopy } from '@core/constants';
import { lockWithDatabases } from '@platform/database/shared-lock';
import { WebDatabases } from '@platform/database/web-databases';
import { decodePath } from '@platform/files/addresses';
import { addressOf } from '@platform/files/entries';
import { StoredFilesServer } from '@platform/files/stored-files-server';
import { inParallel } from '@platform/files/web-files';

import { CoreFileProvider } from '../file';
import { type CoreDownloadProgress, CoreFilepoolProvider } from '../filepool';
import { identify } from '../filepool/identity';
import { CoreFilePools, placeBelow } from '../filepool/pools';
import { linkOf } from '../filepool/types';
import { CoreTranslateProvider } from '../translate';
import { CorePackagesProvider } from './packages';

/** The activity that a package belongs to. */
export interface CorePackageOwner {
  siteId: string;
  component: string;
  moduleId: number;
}

/** What the site has of a package. */
export interface CorePackageContent {
  files: CoreSiteFile[];
  /** What has to fit to the files, such as their table of contents. It is kept with them. */
  about?: unknown;
}

/** One version of a package, on the device. */
export interface CoreStoredPackage<About = any> {
  about: About;
  /** Path of its folder. */
  folder: string;
  /** @param path Below the package's folder. */
  getAddress(path: string): string;
}

/** A package as the site has it now, from where its files come one by one. */
export interface CorePackageOnSite {
  version: string;
  /** Its address. Nothing where the site's addresses don't show it. */
  folder?: string;
  files: CoreSiteFile[];
  /** @param path Below the package's folder. Nothing for a file that the package lacks. */
  getAddress(path: string): string | undefined;
}

/** Owns the files of all packages; their component id says whose, and of which version. */
const COMPONENT = 'CorePackage';
/** How long to wait for the site when the device has an older version, in milliseconds. */
const PATIENCE = 10000;
/** The same for a screen that shows nothing yet. */
const OPENING_PATIENCE = 3000;
/** How often a package may change while it is downloaded. */
const TRIES = 3;

/**
 * Stores packages of files that belong together. Each version has a folder of its own, so that old and new files never
 * mix, and an open package keeps its version.
 */
@Injectable({ providedIn: 'root' })
export class CorePackageStore {
  private readonly databases = inject(WebDatabases);
  private readonly file = inject(CoreFileProvider);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly packages = inject(CorePackagesProvider);
  private readonly pools = inject(CoreFilePools);
  private readonly server = inject(StoredFilesServer);
  private readonly translate = inject(CoreTranslateProvider);

  /**
   * Downloads what the site has now. A download that was interrupted goes on where it stopped.
   *
   * @param content What the site has said just now.
   * @param getContent Asks the site again, since the package may change while it is downloaded.
   * @returns The version. The caller keeps it as the `extra` of the owner's package, which makes it the current one.
   */
  async download(
    owner: CorePackageOwner,
    content: CorePackageContent,
    getContent: () => Promise<CorePackageContent>,
    onProgress?: (progress: CoreDownloadProgress) => void,
    signal?: AbortSignal,
  ): Promise<string> {
    let latest = content;

    for (let tries = 0; tries < TRIES; tries++) {
      const { files, about = null } = latest;
      const version = await versionOf(latest);
      await this.copyUnchanged(owner, files, version);
      await this.filepool.downloadFiles(
        owner.siteId,
        files.map((file) => ({ ...file, fileurl: addressIn(version, file) })),
        COMPONENT,
        idOf(owner, version),
        { dirPath: folderOf(owner, version), onProgress, signal },
      );
      await this.file.writeFile(`${placeOf(owner, version)}.json`, JSON.stringify(about));
      latest = await getContent();
      if ((await versionOf(latest)) === version) {
        return version;
      }
    }
    throw new CoreError(this.translate.instant('core.errordownloading'));
  }

  /** Runs a download of the owner, and afterwards removes the versions that nobody needs any more. */
  async update(owner: CorePackageOwner, download: () => Promise<void>): Promise<void> {
    await lockWithDatabases(this.databases, idOf(owner), download);
    await this.tidyUp(owner);
  }

  /** The version on the device; nothing without a whole one. */
  async find(owner: CorePackageOwner): Promise<CoreStoredPackage | undefined> {
    const version = await this.getVersion(owner);
    // Where packages have an origin of their own, their files come another way: also before the server has started.
    if (!version || !(this.packages.runsStored || (await this.server.ready()))) {
      return undefined;
    }
    const folder = placeOf(owner, version);
    const about = await this.file.readFile(`${folder}.json`, CoreFileProvider.FORMATJSON);

    return { folder, about, getAddress: (path) => addressOf(`${folder}/${path}`) };
  }

  /**
   * What a screen shows: the version on the device, unless the site has another one and can be reached.
   *
   * @param content What the site has said of the package, perhaps long ago.
   * @param answersLate For a screen that shows nothing yet. It soon gets the version on the device, and this is called when
   * the site answers after all, so that the screen chooses again.
   */
  async choose(
    owner: CorePackageOwner,
    content: CorePackageContent,
    answersLate?: () => void,
  ): Promise<{ stored: CoreStoredPackage; onSite?: undefined } | { stored?: undefined; onSite: CorePackageOnSite }> {
    const stored = await this.find(owner);
    const onSite = await describeOnSite(content);
    const isSame = onSite.version === (await this.getVersion(owner));
    if (stored && (isSame || !(await this.canReachSite(owner.siteId, answersLate)))) {
      return { stored };
    }

    return { onSite };
  }

  /**
   * Keeps a version on the device for as long as it is shown, here or in another tab.
   *
   * @returns Lets it go.
   */
  hold(owner: CorePackageOwner, { folder }: CoreStoredPackage): () => void {
    let letGo!: () => void;
    const isShown = new Promise<void>((resolve) => (letGo = resolve));
    void navigator.locks
      .request(folder, { mode: 'shared' }, () => isShown)
      .then(() => this.tidyUp(owner))
      .catch(() => undefined);

    return letGo;
  }

  /** What all packages of a component take up, in bytes by their modules. */
  async getSizes(siteId: string, component: string): Promise<Map<number, number>> {
    const sizes = new Map<number, number>();
    for (const [id, size] of await this.filepool.getFilesSizesByComponent(siteId, COMPONENT)) {
      const [owner, moduleId] = id.split('/');
      if (owner === component) {
        sizes.set(Number(moduleId), (sizes.get(Number(moduleId)) ?? 0) + size);
      }
    }

    return sizes;
  }

  /** Removes every version, also one that is shown. */
  async remove(owner: CorePackageOwner): Promise<void> {
    for (const { version } of await this.getVersions(owner)) {
      await this.removeVersion(owner, version);
    }
  }

  private async canReachSite(siteId: string, answersLate?: () => void): Promise<boolean> {
    const { site } = await this.pools.open(siteId);
    const answer = site.canBeReached(PATIENCE);
    if (!answersLate) {
      return answer;
    }
    let isLate = false;
    const enough = new Promise<false>((resolve) => {
      setTimeout(() => {
        isLate = true;
        resolve(false);
      }, OPENING_PATIENCE);
    });
    void answer.then((isThere) => isThere && isLate && answersLate());

    return Promise.race([answer, enough]);
  }

  private async tidyUp(owner: CorePackageOwner): Promise<void> {
    // During a download the version that comes isn't the current one yet. It tidies up behind itself.
    const tidy = async (isFree: Lock | null): Promise<void> => {
      const versions = isFree ? await this.getVersions(owner) : [];
      // Asked for last: another tab may have had the databases meanwhile, and downloaded a newer one.
      const current = isFree && (await this.getVersion(owner));
      for (const { version } of versions.filter((one) => one.version !== current)) {
        await navigator.locks.request(placeOf(owner, version), { ifAvailable: true }, async (isClosed) => {
          if (isClosed) {
            await this.removeVersion(owner, version);
          }
        });
      }
    };
    await lockWithDatabases(this.databases, idOf(owner), tidy, { ifAvailable: true });
  }

  private async removeVersion(owner: CorePackageOwner, version: string): Promise<void> {
    await this.file.removeDir(placeOf(owner, version)).catch(() => undefined);
    await this.file.removeFile(`${placeOf(owner, version)}.json`).catch(() => undefined);
    await this.filepool.removeFilesByComponent(owner.siteId, COMPONENT, idOf(owner, version));
  }

  private async getVersion({ siteId, component, moduleId }: CorePackageOwner): Promise<string | undefined> {
    const record = await this.filepool.getPackageData(siteId, component, moduleId);
    // During the first download, and after a removal, there may be a part of a version.
    const status = record?.status === CoreConstants.DOWNLOADING ? record.previous : record?.status;

    return hasStoredCopy(status) ? (record?.extra ?? undefined) : undefined;
  }

  private async getVersions(owner: CorePackageOwner): Promise<{ version: string; size: number }[]> {
    const start = idOf(owner, '');
    const sizes = await this.filepool.getFilesSizesByComponent(owner.siteId, COMPONENT);

    return [...sizes]
      .filter(([id]) => id.startsWith(start))
      .map(([id, size]) => ({ version: id.slice(start.length), size }));
  }

  /** Most of a new version is usually the old one, and needn't come again. */
  private async copyUnchanged(owner: CorePackageOwner, files: CoreSiteFile[], version: string): Promise<void> {
    const current = await this.getVersion(owner);
    if (!current || current === version) {
      return;
    }
    const { site, siteId, records } = await this.pools.open(owner.siteId);
    const pairs = await Promise.all(
      files.map(async (file) => ({
        file,
        old: await identify(site, addressIn(current, file)),
        copy: await identify(site, addressIn(version, file)),
      })),
    );
    const stored = await records.getMany(pairs.flatMap(({ old, copy }) => [old.id, copy.id]));

    await inParallel(pairs, async ({ file, old, copy }) => {
      const record = stored.get(old.id);
      const isSame = file.timemodified && record?.timemodified === file.timemodified && record.size === file.filesize;
      if (record && isSame && !stored.has(copy.id)) {
        const path = placeBelow(siteId, `${folderOf(owner, version)}/${pathInPackage(file)}`);
        await this.file.copyFile(record.path, path);
        await records.store({ ...record, fileId: copy.id, url: copy.url, path }, [
          linkOf(COMPONENT, idOf(owner, version))!,
        ]);
      }
    });
  }
}

/** Where a file stands in its package. */
export function pathInPackage({ filepath = '', filename = '' }: CoreSiteFile): string {
  return `${filepath}/${filename}`.split('/').filter(Boolean).join('/');
}

/** The place in a package to which a link in its folder leads, such as "./first%20steps/a.html". */
export function placeInPackage(link: string): string {
  const place: string[] = [];
  for (const part of decodePath(link).split('/')) {
    if (part === '..') {
      place.pop();
    } else if (part && part !== '.') {
      place.push(part);
    }
  }

  return place.join('/');
}

/** The files of a module, as its package holds them. */
export function filesInPackage<File extends CoreSiteFile & { type: string }>(contents: File[] = []): File[] {
  return contents.filter(({ type, fileurl }) => type === 'file' && fileurl);
}

async function describeOnSite(content: CorePackageContent): Promise<CorePackageOnSite> {
  const { files } = content;
  const version = await versionOf(content);
  const places = new Map(files.map((file) => [pathInPackage(file), file]));

  return {
    version,
    files,
    folder: files[0] && folderOnSite(files[0]),
    getAddress: (path) => {
      const file = places.get(path);

      // A new version has new addresses, so that no frame keeps the old one.
      return file && addressIn(version, file);
    },
  };
}

/** Nothing when the address doesn't end in the file's place: what lies above it may belong to others. */
function folderOnSite(file: CoreSiteFile): string | undefined {
  const path = pathInPackage(file);
  const depth = path.split('/').length;
  const address = new URL(file.fileurl!);
  const parts = address.pathname.split('/');

  return decodePath(parts.slice(-depth).join('/')) === path
    ? address.origin + parts.slice(0, -depth).join('/') + '/'
    : undefined;
}

/** Two versions are the same when all their files are. */
async function versionOf({ files, about }: CorePackageContent): Promise<string> {
  const parts = files.map((file) => [file.fileurl, pathInPackage(file), file.timemodified, file.filesize]);

  return (await hashText(JSON.stringify([parts, about]))).slice(0, 12);
}

/** The pool knows a file by its address, and a site doesn't mind a parameter that it doesn't know. */
function addressIn(version: string, { fileurl }: CoreSiteFile): string {
  const address = new URL(fileurl!);
  address.searchParams.set('packageversion', version);

  return address.href;
}

function idOf({ component, moduleId }: CorePackageOwner, version?: string): string {
  return [component, moduleId, version].filter((part) => part !== undefined).join('/');
}

function placeOf(owner: CorePackageOwner, version: string): string {
  return `${CoreSite.folderPath(owner.siteId)}/${folderOf(owner, version)}`;
}

/** Below the folder of the site. */
function folderOf({ moduleId }: CorePackageOwner, version: string): string {
  return `packages/${moduleId}-${version}`;
}
