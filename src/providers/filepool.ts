import { Injectable, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreConstants, type CoreDownloadStatus } from '@core/constants';

import { CoreSitesProvider } from './sites';

export type CoreComponentId = string | number | undefined;

/** How far a download has come, in bytes. The total is missing while the site hasn't said it. */
export interface CoreDownloadProgress {
  loaded: number;
  total?: number;
}

/** What an observer of a file's event may use; asking for the state again is always right. */
export interface CoreFileEventData {
  action: 'queued' | 'progress' | 'downloaded' | 'failed' | 'outdated' | 'deleted';
  fileUrl: string;
  progress?: CoreDownloadProgress;
  error?: unknown;
}

/** A stored copy. */
export interface CoreFilepoolFileRecord {
  /** Identifies the file among those of its site. */
  fileId: string;
  url: string;
  /** From the storage root. */
  path: string;
  /** In milliseconds. */
  downloadTime: number;
  stale: number;
  isexternalfile: number;
  /** The version that the copy was downloaded with. */
  revision?: string | null;
  /** Time of change on the site, in seconds. */
  timemodified?: number | null;
  size?: number | null;
  mimetype?: string | null;
}

/** A unit that a feature downloads as a whole, such as the contents of an activity. */
export interface CoreFilepoolPackageRecord {
  component: string;
  componentId: string;
  status: CoreDownloadStatus;
  previous?: CoreDownloadStatus | null;
  /** In milliseconds. */
  downloadTime: number;
  previousDownloadTime: number;
  /** What the owning feature keeps with the package. */
  extra?: string | null;
}

export interface CoreFileDownloadOptions {
  /** Path below the site's folder; files of one folder keep their relative links. */
  filePath?: string;
  onProgress?(progress: CoreDownloadProgress): void;
  /** A stored copy of another version is downloaded again. */
  revision?: string | number;
  /** In seconds; a copy that is older than the file is downloaded again. */
  timemodified?: number;
  isexternalfile?: boolean | number;
  /** Fetches the file even when its copy is current. */
  force?: boolean;
  signal?: AbortSignal;
}

export interface CorePackageDownloadOptions {
  /** Folder below the site's folder in which the files keep their own folders, so that links between them work. */
  dirPath?: string;
  /** Text to keep with the package. */
  extra?: string;
  onProgress?(progress: CoreDownloadProgress): void;
  signal?: AbortSignal;
}

/** Data of `CoreEventsProvider.PACKAGE_STATUS_CHANGED`, which is triggered for the package's site. */
export interface CorePackageStatusChange {
  component: string;
  componentId: string;
  status: CoreDownloadStatus;
}

/** Keeps the files of each site that were downloaded to the device, by their addresses on the site. */
@Injectable({ providedIn: 'root' })
export class CoreFilepoolProvider {
  private readonly sites = inject(CoreSitesProvider);

  async getFileStateByUrl(_siteId: string, _fileUrl: string, _timemodified = 0): Promise<CoreDownloadStatus> {
    return CoreConstants.NOT_DOWNLOADED;
  }

  async getFileEventNameByUrl(siteId: string, fileUrl: string): Promise<string> {
    return `CoreFilepoolFile:${siteId}:${fileUrl}`;
  }

  /** Resolves when the file stands in the queue. The queue outlives a restart. */
  async addToQueueByUrl(
    _siteId: string,
    _fileUrl: string,
    _component?: string,
    _componentId?: CoreComponentId,
    _options: CoreFileDownloadOptions = {},
  ): Promise<void> {
    return this.notYet();
  }

  /**
   * Downloads a file at once, unless a copy with the same version is stored.
   *
   * @returns Address of the stored copy, from which the web view can load it.
   */
  async downloadUrl(
    _siteId: string,
    _fileUrl: string,
    _ignoreStale?: boolean,
    _component?: string,
    _componentId?: CoreComponentId,
    _timemodified = 0,
    _onProgress?: (progress: CoreDownloadProgress) => void,
    _filePath?: string,
    _options?: CoreFileDownloadOptions,
    _version?: string | number,
  ): Promise<string> {
    return this.notYet();
  }

  /** The same with its wishes by name. */
  async downloadFile(
    _siteId: string,
    _fileUrl: string,
    _component?: string,
    _componentId?: CoreComponentId,
    _options: CoreFileDownloadOptions = {},
  ): Promise<string> {
    return this.notYet();
  }

  /**
   * Address to show a file from: the stored copy's, or one that the web view loads online. It never rejects.
   *
   * @param checkSize Stores a copy in the background only when it is small enough for that.
   * @param downloadUnknown Stores one too when its size is not known.
   */
  async getSrcByUrl(
    siteId: string,
    fileUrl: string,
    _component?: string,
    _componentId?: CoreComponentId,
    _timemodified = 0,
    _checkSize = true,
    _downloadUnknown = true,
  ): Promise<string> {
    return this.sites.getSite(siteId).then(
      (site) => site.getFileUrl(fileUrl),
      () => fileUrl,
    );
  }

  /** Path of the stored copy, as `CoreFileProvider.getFile` takes it. Rejects when there is none. */
  async getInternalUrlByUrl(_siteId: string, _fileUrl: string): Promise<string> {
    return this.notYet();
  }

  /** Address of the stored copy for the web view. Rejects when there is none. */
  async getStoredUrlByUrl(_siteId: string, _fileUrl: string): Promise<string> {
    return this.notYet();
  }

  /** The record of the stored copy. Rejects when there is none. */
  async getFileRecordByUrl(_siteId: string, _fileUrl: string): Promise<CoreFilepoolFileRecord> {
    return this.notYet();
  }

  /** Whether a file of this size may be downloaded without asking the user. */
  shouldDownload(_size: number): boolean {
    return false;
  }

  async getFilesByComponent(_siteId: string, _component: string, _componentId?: CoreComponentId): Promise<CoreFilepoolFileRecord[]> {
    return [];
  }

  /** Bytes that the stored copies of an owner take up. */
  async getFilesSizeByComponent(_siteId: string, _component: string, _componentId?: CoreComponentId): Promise<number> {
    return 0;
  }

  async invalidateFilesByComponent(_siteId: string, _component: string, _componentId?: CoreComponentId): Promise<void> {
    // Follows with the pool.
  }

  async removeFileByUrl(_siteId: string, _fileUrl: string): Promise<void> {
    return this.notYet();
  }

  /** Deletes what an owner has stored; copies that others use too stay, and so does their link to them. */
  async removeFilesByComponent(_siteId: string, _component: string, _componentId?: CoreComponentId): Promise<void> {
    // Follows with the pool.
  }

  /** Forgets every stored file of the site. */
  async clearFilepool(_siteId: string): Promise<void> {
    // Follows with the pool.
  }

  async treatCSSCode(
    _siteId: string,
    _fileUrl: string,
    cssCode: string,
    _component?: string,
    _componentId?: CoreComponentId,
    _version?: string | number,
  ): Promise<string> {
    return cssCode;
  }

  async getPackageStatus(_siteId: string, _component: string, _componentId?: CoreComponentId): Promise<CoreDownloadStatus> {
    return CoreConstants.NOT_DOWNLOADED;
  }

  /** Nothing when the package was never downloaded. */
  async getPackageData(
    _siteId: string,
    _component: string,
    _componentId?: CoreComponentId,
  ): Promise<CoreFilepoolPackageRecord | undefined> {
    return undefined;
  }

  /** Every package that the site knows of, for lists that show hundreds of statuses at once. */
  async getPackages(_siteId: string): Promise<CoreFilepoolPackageRecord[]> {
    return [];
  }

  /** Triggers `CoreEventsProvider.PACKAGE_STATUS_CHANGED` when the status is a new one. */
  async storePackageStatus(
    _siteId: string,
    _status: CoreDownloadStatus,
    _component: string,
    _componentId?: CoreComponentId,
    _extra?: string,
  ): Promise<void> {
    // Follows with the pool.
  }

  /** After a download that failed or was cancelled: the status that the package had before. */
  async setPackagePreviousStatus(_siteId: string, _component: string, _componentId?: CoreComponentId): Promise<CoreDownloadStatus> {
    return CoreConstants.NOT_DOWNLOADED;
  }

  /** Every package of the site goes back to not downloaded. */
  async clearAllPackagesStatus(_siteId: string): Promise<void> {
    // Follows with the pool.
  }

  /** Downloads the files of an owner and waits for all of them. Package statuses are the caller's. */
  async downloadFiles(
    _siteId: string,
    _files: CoreSiteFile[],
    _component: string,
    _componentId?: CoreComponentId,
    _options: CorePackageDownloadOptions = {},
  ): Promise<void> {
    return this.notYet();
  }

  /** Downloads files as one package and keeps its status. */
  async downloadPackage(
    _siteId: string,
    _files: CoreSiteFile[],
    _component: string,
    _componentId?: CoreComponentId,
    _options: CorePackageDownloadOptions = {},
  ): Promise<void> {
    return this.notYet();
  }

  /** Gives stored names that lack it the extension of their file. */
  async fillMissingExtensionInFiles(_siteId: string): Promise<void> {
    // Follows with the pool.
  }

  async treatExtensionInQueue(): Promise<void> {
    // Follows with the pool.
  }

  private notYet(): Promise<never> {
    return Promise.reject(new Error('Downloads are not there yet'));
  }
}
