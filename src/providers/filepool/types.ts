import type { CoreDownloadStatus } from '@core/constants';

import type { CoreDownloadProgress } from './fetcher';

export type CoreComponentId = string | number | undefined;

/** An owner of a stored file. */
export interface CoreFileLink {
  component: string;
  componentId: string;
}

/** What an observer of a file's event may use; asking for the state again is always right. */
export interface CoreFileEventData {
  action: 'queued' | 'progress' | 'downloaded' | 'failed' | 'outdated' | 'deleted';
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
  /** With it the site tells whether the file is still the same. */
  tag?: string | null;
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

/** Data of `CoreEventsProvider.PACKAGE_STATUS_CHANGED`, which is triggered for the package's site. */
export interface CorePackageStatusChange {
  component: string;
  componentId: string;
  status: CoreDownloadStatus;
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

export interface CoreOwnerDownloadOptions {
  /** Folder below the site's folder in which the files keep their own folders, so that links between them work. */
  dirPath?: string;
  onProgress?(progress: CoreDownloadProgress): void;
  signal?: AbortSignal;
}

/** A download as it stands in the queue. */
export interface QueuedDownload {
  siteId: string;
  fileId: string;
  url: string;
  links: CoreFileLink[];
  isexternalfile: boolean;
  /** In milliseconds. */
  added: number;
  /** Higher comes first. */
  priority: number;
  revision?: string;
  timemodified?: number;
  /** Where the copy goes, from the storage root; the pool finds a place when there is none. */
  path?: string;
  /** Larger files are left alone. */
  maxsize?: number;
  force: boolean;
}

export function isSameOwner(one: CoreFileLink, other: CoreFileLink): boolean {
  return one.component === other.component && one.componentId === other.componentId;
}

export function linkOf(component?: string, componentId?: CoreComponentId): CoreFileLink | undefined {
  return component ? { component, componentId: String(componentId ?? '') } : undefined;
}
