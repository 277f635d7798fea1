import {
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  statfsSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { extname, join } from 'node:path';

import { CoreFileErrorCode as Code } from '@classes/errors';

import types from '../../assets/exttomime.json' with { type: 'json' };
import { type NativePlugin, fail } from './native';

const HOME = '/data/user/0/org.calvenor.client';
const SYSTEMS: Record<string, string> = {
  temporary: `${HOME}/cache/`,
  persistent: `${HOME}/files/files/`,
  files: `${HOME}/files/`,
  documents: `${HOME}/files/Documents/`,
  cache: `${HOME}/cache/`,
  root: '/',
};

/** Programs on a phone go by the ending of a name, too. */
export function typeOf(path: string): string {
  return (
    (types as Record<string, { type: string }>)[extname(path).slice(1).toLowerCase()]?.type ??
    'application/octet-stream'
  );
}

/** The phone's disk, with the native side of the plugin for files as it is on Android, quirks included. */
export class PhoneFiles {
  /** @param folder Takes the place of the phone's root folder. */
  constructor(private readonly folder: string) {
    Object.values(SYSTEMS).forEach((path) => mkdirSync(this.onDisk(path), { recursive: true }));
  }

  /** Where a path of the phone lies on this machine. */
  onDisk(path: string): string {
    return join(this.folder, path);
  }

  /** Puts a file where other programs of the phone keep theirs, and gives its address. */
  add(name: string, content: string | Uint8Array): string {
    const path = `${HOME}/cache/${name}`;
    writeFileSync(this.onDisk(path), content);

    return `file://${path}`;
  }

  addToInbox(files: Record<string, string>): void {
    for (const [name, content] of Object.entries(files)) {
      const folder = this.onDisk(`${HOME}/files/inbox/${crypto.randomUUID()}`);
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, name), content);
    }
  }

  /** The path behind the path part of an address from which pages load stored files. */
  resolve(pathname: string): string | undefined {
    const [, system, path] = /^\/__cdvfile_(\w+)__(\/.*)/.exec(pathname) ?? [];

    return system && join(SYSTEMS[system] ?? fail(Code.Encoding), path);
  }

  readonly plugin: NativePlugin = {
    requestAllPaths: () => ({
      applicationDirectory: 'file:///android_asset/',
      applicationStorageDirectory: `file://${HOME}/`,
      dataDirectory: `file://${HOME}/files/`,
      cacheDirectory: `file://${HOME}/cache/`,
    }),
    requestAllFileSystems: () =>
      Object.entries(SYSTEMS).map(([filesystemName, path]) => ({
        isDirectory: true,
        isFile: false,
        name: '',
        fullPath: '/',
        filesystemName,
        nativeURL: `file://${path}`,
      })),
    // In kilobytes.
    getFreeDiskSpace: () => {
      const { bavail, bsize } = statfsSync(this.folder);

      return Math.floor((bavail * bsize) / 1024);
    },
    resolveLocalFileSystemURI: ([address]) =>
      this.entry(address.startsWith('file:') ? decodeURIComponent(new URL(address).pathname) : this.parse(address)),
    getFile: (args) => this.find(args, false),
    getDirectory: (args) => this.find(args, true),
    getParent: ([address]) => this.entry(join(this.parse(address), '..')),
    getFileMetadata: ([address]) => {
      const path = this.parse(address);
      const stat = statSync(this.onDisk(path), { throwIfNoEntry: false }) ?? fail(Code.NotFound);

      return {
        name: path.split('/').filter(Boolean).pop(),
        type: typeOf(path),
        size: stat.isDirectory() ? 0 : stat.size,
        lastModifiedDate: Math.floor(stat.mtimeMs),
      };
    },
    readEntries: ([address]) => {
      const path = this.parse(address);

      return readdirSync(this.existing(path)).map((name) => this.entry(join(path, name)));
    },
    readAsText: ([address, encoding, start, end]) => new TextDecoder(encoding).decode(this.read(address, start, end)),
    readAsArrayBuffer: ([address, start, end]) => this.read(address, start, end),
    readAsDataURL: ([address, start, end]) =>
      `data:${typeOf(this.parse(address))};base64,${this.read(address, start, end).toString('base64')}`,
    // From the position on everything goes that was there; at 0 that is the whole file.
    write: ([address, data, position, isBinary]) => {
      const file = this.existing(this.parse(address));
      const bytes = Buffer.from(data, isBinary ? 'base64' : 'utf8');
      truncateSync(file, Math.min(position, statSync(file).size));
      writeFileSync(file, bytes, { flag: 'a' });

      return bytes.length;
    },
    truncate: ([address, size]) => {
      const file = this.existing(this.parse(address));
      const length = Math.min(size, statSync(file).size);
      truncateSync(file, length);

      return length;
    },
    remove: ([address]) => {
      const file = this.onDisk(this.parse(address));
      if (!existsSync(file)) {
        fail(Code.NoModificationAllowed);
      }
      if (statSync(file).isDirectory() && readdirSync(file).length) {
        fail(Code.InvalidModification);
      }
      rmSync(file, { recursive: true });
    },
    removeRecursively: ([address]) => {
      const file = this.onDisk(this.parse(address));
      rmSync(existsSync(file) ? file : fail(Code.PathExists), { recursive: true });
    },
    moveTo: (args) => this.transfer(args, renameSync),
    copyTo: (args) => this.transfer(args, (from, to) => cpSync(from, to, { recursive: true })),
  };

  private parse(address: string): string {
    return this.resolve(decodeURIComponent(new URL(address).pathname)) ?? fail(Code.Encoding);
  }

  private existing(path: string): string {
    const file = this.onDisk(path);

    return existsSync(file) ? file : fail(Code.NotFound);
  }

  private entry(found: string): object {
    const isDirectory = statSync(this.existing(found)).isDirectory();
    const path = found.replace(/\/*$/, '') + (isDirectory ? '/' : '');
    // The file system with the shortest address wins.
    const [filesystemName, root] = Object.entries(SYSTEMS)
      .filter(([, candidate]) => path.startsWith(candidate))
      .sort(([a, x], [b, y]) => a.length - x.length - b.length + y.length)[0];

    return {
      isFile: !isDirectory,
      isDirectory,
      name: path.slice(root.length).split('/').filter(Boolean).pop() ?? '',
      fullPath: `/${path.slice(root.length)}`,
      filesystemName,
      nativeURL: `file://${path.split('/').map(encodeURIComponent).join('/')}`,
    };
  }

  private find([address, name, options]: any[], wantsFolder: boolean): object {
    const path = join(this.parse(address), name.includes(':') ? fail(Code.Encoding) : name);
    const file = this.onDisk(path);
    if (!options?.create) {
      return statSync(this.existing(path)).isDirectory() === wantsFolder ? this.entry(path) : fail(Code.TypeMismatch);
    }
    if (options.exclusive && existsSync(file)) {
      fail(Code.PathExists);
    }
    if (!existsSync(join(file, '..'))) {
      fail(wantsFolder ? Code.PathExists : Code.InvalidModification);
    }
    if (!existsSync(file)) {
      (wantsFolder ? mkdirSync : touch)(file);
    }

    return this.entry(path);
  }

  private transfer([from, to, name]: any[], work: (from: string, to: string) => void): object {
    const target = join(this.parse(to), name.includes(':') ? fail(Code.Encoding) : name);
    const source = this.existing(this.parse(from).replace(/\/$/, ''));
    const destination = join(this.existing(this.parse(to)), name);
    const isFolder = statSync(source).isDirectory();
    const inTheWay = statSync(destination, { throwIfNoEntry: false });
    if (
      source === destination ||
      (inTheWay && (inTheWay.isDirectory() !== isFolder || (isFolder && readdirSync(destination).length)))
    ) {
      fail(Code.InvalidModification);
    }
    work(source, destination);

    return this.entry(target);
  }

  private read(address: string, start: number, end: number): Buffer {
    return readFileSync(this.existing(this.parse(address))).subarray(start, end < 0 ? undefined : end);
  }
}

function touch(file: string): void {
  writeFileSync(file, '');
}
