import { Injectable } from '@angular/core';

import { CoreConstants } from '@core/constants';
import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

import type { CoreCourseModuleRecord } from '../server';

export interface CoreCourseDownloadSize {
  /** In bytes. */
  size: number;
  /** Whether the size covers everything. */
  total: boolean;
}

/** Makes the activities of one type usable offline. `CoreCourseModuleBasePrefetchHandler` has what most of them need. */
export interface CoreCourseModulePrefetchHandler extends CoreDelegateHandler {
  /** The type, without "mod_": "quiz". */
  modName: string;
  /** The component name under which the module's files are stored. */
  component: string;
  /** The module's content is its files. */
  isResource?: boolean;
  /** Which of the site's updates make a stored copy outdated; all of them when unset. */
  updatesNames?: RegExp;
  download(module: CoreCourseModuleRecord, courseId: number, dirPath?: string): Promise<void>;
  /** @param single The module is downloaded alone, not with its section. */
  prefetch(module: CoreCourseModuleRecord, courseId: number, single?: boolean, dirPath?: string): Promise<void>;
  invalidateContent(moduleId: number, courseId: number): Promise<void>;
  loadContents?(module: CoreCourseModuleRecord, courseId: number, ignoreCache?: boolean): Promise<void>;
  getDownloadSize?(module: CoreCourseModuleRecord, courseId: number, single?: boolean): Promise<CoreCourseDownloadSize>;
  getDownloadedSize?(module: CoreCourseModuleRecord, courseId: number): Promise<number>;
  removeFiles?(module: CoreCourseModuleRecord, courseId: number): Promise<void>;
  /** Whether this very module can be downloaded. */
  isDownloadable?(module: CoreCourseModuleRecord, courseId: number): boolean | Promise<boolean>;
}

/** The registry of what can be downloaded, and the place to ask for the state of a module's download. */
@Injectable({ providedIn: 'root' })
export class CoreCourseModulePrefetchDelegate extends CoreDelegate<CoreCourseModulePrefetchHandler> {
  protected override readonly handlerKey = 'modName';

  /** One of the download statuses of `CoreConstants`. */
  async getModuleStatus(_module: CoreCourseModuleRecord, _courseId: number): Promise<string> {
    return CoreConstants.NOT_DOWNLOADABLE;
  }

  /** In bytes; 0 for what can't be downloaded. */
  async getModuleDownloadedSize(_module: CoreCourseModuleRecord, _courseId: number): Promise<number> {
    return 0;
  }

  async removeModuleFiles(_module: CoreCourseModuleRecord, _courseId: number): Promise<void> {
    // Nothing is stored yet.
  }
}
