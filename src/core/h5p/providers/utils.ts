import { Injectable, inject } from '@angular/core';

import { CoreTranslateProvider } from '@providers/translate';

import { textsIn } from '../classes/addon-matches';
import type { CoreH5PContentDependencyRecord, CoreH5PLibraryVersion } from '../classes/types';

/** The texts that the player of the packages shows, by its own names. */
const TEXTS = [
  'advancedHelp',
  'author',
  'cancelLabel',
  'changes',
  'close',
  'confirmDialogBody',
  'confirmDialogHeader',
  'confirmLabel',
  'contentChanged',
  'contentCopied',
  'contentType',
  'copyrightInformation',
  'copyrights',
  'copyrightsDescription',
  'disableFullscreen',
  'embed',
  'embedDescription',
  'fullscreen',
  'h5pDescription',
  'hideAdvanced',
  'license',
  'licenseC',
  'licenseCC010',
  'licenseCC10',
  'licenseCC20',
  'licenseCC25',
  'licenseCC30',
  'licenseCC40',
  'licenseCCBY',
  'licenseCCBYNC',
  'licenseCCBYNCND',
  'licenseCCBYNCSA',
  'licenseCCBYND',
  'licenseCCBYSA',
  'licenseExtras',
  'licenseGPL',
  'licensePD',
  'licensePDM',
  'licenseU',
  'licenseV1',
  'licenseV2',
  'licenseV3',
  'offlineDialogBody',
  'offlineDialogHeader',
  'offlineDialogRetryButtonLabel',
  'offlineDialogRetryMessage',
  'offlineSuccessfulSubmit',
  'reuse',
  'reuseContent',
  'reuseDescription',
  'showAdvanced',
  'size',
  'source',
  'startingOver',
  'title',
  'width',
  'year',
];
/** How long a pattern may take, in milliseconds. Some never come to an end. */
const PATIENCE = 1000;

/** Reads and writes what packages of this kind are made of. */
@Injectable({ providedIn: 'root' })
export class CoreH5PUtilsProvider {
  private readonly translate = inject(CoreTranslateProvider);

  /** @param asFolder As the name of its folder, which other libraries and the player go by. */
  libraryToString({ machineName, majorVersion, minorVersion }: CoreH5PLibraryVersion, asFolder = false): string {
    return `${machineName}${asFolder ? '-' : ' '}${majorVersion}.${minorVersion}`;
  }

  /** Nothing when the text names no library. */
  libraryFromString(text: string): CoreH5PLibraryVersion | undefined {
    const [, machineName, major, minor] = /^(.+) (\d+)\.(\d+)$/.exec(text) ?? [];

    return machineName ? { machineName, majorVersion: Number(major), minorVersion: Number(minor) } : undefined;
  }

  slugify(text: string): string {
    return text
      .normalize('NFKD')
      .toLowerCase()
      .replace(/\p{M}/gu, '')
      .replace(/[^\p{L}\p{N}]+/gu, '-')
      .replace(/^-|-$/g, '');
  }

  /**
   * Whether a pattern is found in any text of the parameters. It comes from a package, so it is tried where it can be
   * stopped.
   */
  async textAddonMatches(params: unknown, pattern: string): Promise<boolean> {
    const worker = new Worker(new URL('../classes/addon-matches.worker', import.meta.url), { type: 'module' });
    try {
      return await new Promise<boolean>((resolve) => {
        worker.onmessage = ({ data }: MessageEvent<boolean>) => resolve(data);
        worker.onerror = () => resolve(false);
        setTimeout(resolve, PATIENCE, false);
        worker.postMessage({ texts: textsIn(params), pattern });
      });
    } finally {
      worker.terminate();
    }
  }

  /** Addresses of a library's files below the page of a content, in the order in which they are loaded. */
  getAssetsUrls(library: CoreH5PContentDependencyRecord, files: string): string[] {
    const folder = this.libraryToString(library, true);
    const version = `${library.majorVersion}.${library.minorVersion}.${library.patchVersion}`;

    return files
      .split(',')
      .map((path) => path.trim())
      .filter(Boolean)
      .map((path) => `libraries/${[folder, ...path.split('/')].map(encodeURIComponent).join('/')}?ver=${version}`);
  }

  getLocalization(): Record<string, string> {
    return Object.fromEntries(TEXTS.map((name) => [name, this.translate.instant(`core.h5p.${name}`)]));
  }
}
