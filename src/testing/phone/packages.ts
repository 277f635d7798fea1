import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';

import { type PackageFolders, findPlace } from '@platform/packages/places';
import { findRange } from '@platform/service-worker/stored-files';

import { type PhoneFiles, typeOf } from './files';
import type { NativePlugin } from './native';

export interface PhoneAnswer {
  status: number;
  headers?: Record<string, string>;
  body?: Buffer;
}

const NOTHING: PhoneAnswer = { status: 404 };
const APPLICATION = 'http://localhost/';
const DATA = '/data/user/0/org.calvenor.client/files';

/** The native side of our own plugin: hosts that are answered out of the folders of packages. */
export class PhonePackages {
  private readonly packages = new Map<string, PackageFolders>();

  /** @param www Folder with the files that come with the application. */
  constructor(
    private readonly files: PhoneFiles,
    private readonly www: string,
  ) {}

  readonly plugin: NativePlugin = {
    open: ([host, name, folders]) => void this.packages.set(`${host}/${name}`, folders),
  };

  answer(address: string, range: string | null): PhoneAnswer {
    const { host, pathname } = new URL(address);
    const names = pathname.slice(1).split('/').map(decodeURIComponent);
    const isInPackage = names[0] === 'package';
    const folders = this.packages.get(`${host}/${names[1]}`);
    if (names.some((name) => !name || name === '..' || name.includes('/')) || (isInPackage && !folders)) {
      return NOTHING;
    }
    const file = isInPackage ? this.find(names.slice(2).join('/'), folders!) : join(this.www, 'packages', ...names);
    if (!file || !existsSync(file) || !statSync(file).isFile()) {
      return NOTHING;
    }

    const body = readFileSync(file);
    const [start, end] = findRange(range, body.length) ?? [0, body.length];
    const ancestors = `${isInPackage ? "'self' " : ''}http://localhost`;
    const headers = {
      'Accept-Ranges': 'bytes',
      'Cache-Control': 'no-cache',
      'Content-Security-Policy': `default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob: https: wss:; frame-ancestors ${ancestors}`,
      'Content-Type': typeOf(file),
      'Origin-Agent-Cluster': '?1',
      'Permissions-Policy': 'unload=(self)',
      'X-Content-Type-Options': 'nosniff',
    };

    return end - start === body.length
      ? { status: 200, headers, body }
      : {
          status: 206,
          headers: { ...headers, 'Content-Range': `bytes ${start}-${end - 1}/${body.length}` },
          body: body.subarray(start, end),
        };
  }

  private find(path: string, folders: PackageFolders): string | undefined {
    const own = this.files.onDisk(`${DATA}/${folders['']}`);
    if (existsSync(own) && statSync(own).isFile()) {
      return own.endsWith(`/${path}`) ? own : undefined;
    }
    const place = findPlace({ path }, folders, APPLICATION);

    return 'asset' in place
      ? join(this.www, decodeURIComponent(new URL(place.asset).pathname))
      : this.files.onDisk(`${DATA}/${place.stored}`);
  }
}
