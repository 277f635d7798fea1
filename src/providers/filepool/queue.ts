import { Injectable, NgZone, inject } from '@angular/core';

import { CoreCanceledError, CoreWSError } from '@classes/errors';
import { WebDatabases } from '@platform/database/web-databases';

import { CoreAppProvider } from '../app';
import { CoreEventsProvider } from '../events';
import { CoreLoggerProvider } from '../logger';
import { type CoreDownloadProgress, POSTPONED } from './fetcher';
import { fileEventName } from './identity';
import type { RenamedFile } from './records';
import { QUEUE_TABLE } from './tables';
import {
  type CoreFileEventData,
  type CoreFileLink,
  type CoreFilepoolFileRecord,
  type QueuedDownload,
  isSameOwner,
} from './types';

interface Waiter {
  resolve(record: CoreFilepoolFileRecord): void;
  reject(error: unknown): void;
  onProgress?(progress: CoreDownloadProgress): void;
}

/** A queued download while the application runs. */
export class DownloadJob {
  controller = new AbortController();
  readonly waiters = new Set<Waiter>();
  running?: Promise<void>;
  /** It was so slow that others go first now. */
  isSlow = false;

  /** @param isBackground The download continues when nobody waits for it. */
  constructor(
    readonly download: QueuedDownload,
    public isBackground: boolean,
  ) {}

  get key(): string {
    return keyOf(this.download.siteId, this.download.fileId);
  }

  /**
   * Stops the download for now. It starts again later.
   *
   * @param reason With `POSTPONED` it continues with what has arrived so far.
   */
  interrupt(reason?: string): void {
    const { controller } = this;
    this.controller = new AbortController();
    controller.abort(reason);
  }
}

type QueueRow = Omit<QueuedDownload, 'links'> & { links: string };

/** How many downloads run at once for one site. Browsers open six connections, so some are left for everything else. */
const PARALLEL = 4;
/** How many downloads run at once for all sites together. */
const MOST_AT_ONCE = 12;
/** A download that is slower than this makes room for others, in bytes a second. */
const SLOWEST = 500;
const PROGRESS_EVERY_MS = 250;

/** Downloads files, a few at once. The queue survives a restart of the application. */
@Injectable({ providedIn: 'root' })
export class CoreDownloadQueue {
  /** For how long a download may be slow while others wait, in milliseconds. */
  static patience = 60000;

  private readonly db = inject(CoreAppProvider).getDB();
  private readonly events = inject(CoreEventsProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreDownloadQueue');
  private readonly zone = inject(NgZone);

  private readonly jobs = new Map<string, DownloadJob>();
  private loading?: Promise<void>;
  /** Finished downloads whose rows are still in the database. */
  private readonly ended: DownloadJob[] = [];
  private forgetting?: Promise<void>;
  /** When each site has last sent a part of a file, by origin. */
  private readonly answeredAt = new Map<string, number>();
  /** How many downloads run for each account. */
  private readonly active = new Map<string, number>();
  private isElsewhere = false;
  private work?: (
    job: DownloadJob,
    onProgress: (progress: CoreDownloadProgress) => void,
  ) => Promise<CoreFilepoolFileRecord>;

  constructor() {
    this.ensureLoaded().catch((error) => this.logger.warn('The queue could not be loaded', error));
    // Only the tab that has the databases downloads. Two tabs would write into the same files.
    inject(WebDatabases).state.subscribe((state) => {
      if (state === 'elsewhere' || state === 'silent') {
        this.isElsewhere = true;
        this.jobs.forEach((job) => job.interrupt());
      } else if (state === 'ready' && this.isElsewhere) {
        this.isElsewhere = false;
        this.loading = undefined;
        this.resume().catch((error) => this.logger.warn('The queue could not be loaded', error));
      }
    });
  }

  /** Sets the function that downloads one file. */
  setDownloader(work: NonNullable<CoreDownloadQueue['work']>): void {
    this.work = work;
  }

  /** Continues the downloads that a restart has interrupted. */
  async resume(): Promise<void> {
    await this.ensureLoaded();
    this.startNext();
  }

  async has(siteId: string, fileId: string): Promise<boolean> {
    await this.ensureLoaded();

    return this.jobs.has(keyOf(siteId, fileId));
  }

  /** Adds downloads. A file that is in the queue already gets the new owners and options as well. */
  async add(downloads: QueuedDownload[], isBackground = true): Promise<DownloadJob[]> {
    await this.ensureLoaded();
    const added = downloads.map((download) => {
      const key = keyOf(download.siteId, download.fileId);
      const known = this.jobs.get(key);
      const job = known ?? new DownloadJob(download, isBackground);
      if (known) {
        merge(known.download, download);
        known.isBackground ||= isBackground;
      }
      this.jobs.set(key, job);

      return { job, isNew: !known };
    });

    try {
      await this.db.insertRecords(
        QUEUE_TABLE.name,
        added.map(({ job: { download } }) => ({ ...download, links: JSON.stringify(download.links) })),
      );
    } catch (error) {
      added.filter(({ isNew }) => isNew).forEach(({ job }) => this.jobs.delete(job.key));
      throw error;
    }
    added.filter(({ isNew }) => isNew).forEach(({ job }) => this.notify(job, { action: 'queued' }));
    const jobs = added.map(({ job }) => this.startAgain(job, isBackground));
    this.startNext();

    return jobs;
  }

  /**
   * Resolves when the file is stored. Progress is reported outside of Angular's zone. When the caller stops waiting, a
   * download that nobody else wants ends.
   */
  waitFor(
    job: DownloadJob,
    onProgress?: (progress: CoreDownloadProgress) => void,
    signal?: AbortSignal,
  ): Promise<CoreFilepoolFileRecord> {
    return new Promise((resolve, reject) => {
      if (job.controller.signal.aborted) {
        reject(new CoreCanceledError());

        return;
      }
      const waiter: Waiter = { resolve, reject, onProgress };
      job.waiters.add(waiter);
      const giveUp = (): void => {
        if (job.waiters.delete(waiter)) {
          reject(new CoreCanceledError());
          if (!job.waiters.size && !job.isBackground) {
            void this.cancel([job]);
          }
        }
      };
      signal?.addEventListener('abort', giveUp, { once: true });
      if (signal?.aborted) {
        giveUp();
      }
    });
  }

  /** Ends the downloads of a site, and resolves when nothing of them is written any more. */
  async cancelSite(siteId: string): Promise<void> {
    await this.ensureLoaded();
    await this.cancel([...this.jobs.values()].filter(({ download }) => download.siteId === siteId));
  }

  /** Ends the downloads that only this owner wants. */
  async cancelOwner(siteId: string, owner: CoreFileLink): Promise<void> {
    await this.ensureLoaded();
    const owned = [...this.jobs.values()].filter(({ download }) => {
      if (download.siteId !== siteId) {
        return false;
      }
      const others = download.links.filter((link) => !isSameOwner(link, owner));
      const wasOwned = others.length < download.links.length;
      download.links = others;

      return wasOwned && !others.length;
    });
    await this.cancel(owned);
  }

  async cancelFile(siteId: string, fileId: string): Promise<void> {
    await this.ensureLoaded();
    const job = this.jobs.get(keyOf(siteId, fileId));
    if (job) {
      await this.cancel([job]);
    }
  }

  /**
   * Takes over the downloads that the previous generation of the application has left in the table.
   *
   * @param rename Finds the files that have another id now.
   */
  async takeOver(siteId: string, rename: (downloads: QueueRow[]) => Promise<RenamedFile[]>): Promise<void> {
    const renamed = await rename(await this.db.getRecords<QueueRow>(QUEUE_TABLE.name, { siteId }));
    await this.db.executeBatch(
      renamed.map(({ fileId, newId, url }) => [
        `UPDATE OR REPLACE ${QUEUE_TABLE.name} SET fileId = ?, url = ? WHERE siteId = ? AND fileId = ?`,
        [newId, url, siteId, fileId],
      ]),
    );
    this.loading = undefined;
    await this.ensureLoaded();
  }

  /** Loads the queue once. After a failure the next call tries again. */
  private ensureLoaded(): Promise<void> {
    return (this.loading ??= this.load().catch((error) => {
      this.loading = undefined;
      throw error;
    }));
  }

  private async load(): Promise<void> {
    await this.db.createTableFromSchema(QUEUE_TABLE);

    for (const row of await this.db.getRecords<QueueRow>(QUEUE_TABLE.name, null, 'added')) {
      const download = readRow(row);
      if (download && !this.jobs.has(keyOf(row.siteId, row.fileId))) {
        const job = new DownloadJob(download, true);
        this.jobs.set(job.key, job);
      }
    }
  }

  /**
   * Starts a download again that has ended while something was being added to it. Otherwise nobody would hear of the
   * addition.
   */
  private startAgain(ended: DownloadJob, isBackground: boolean): DownloadJob {
    const known = this.jobs.get(ended.key);
    if (known || ended.controller.signal.aborted) {
      return known ?? ended;
    }
    const job = new DownloadJob(ended.download, isBackground);
    this.jobs.set(job.key, job);

    return job;
  }

  private startNext(): void {
    if (!this.work || this.isElsewhere) {
      return;
    }
    for (let job = this.findNext(); job; job = this.findNext()) {
      const started = job;
      const { siteId } = job.download;
      this.active.set(siteId, this.countActive(siteId) + 1);
      started.running = this.zone
        .runOutsideAngular(() => this.run(started))
        .finally(() => {
          this.active.set(siteId, this.countActive(siteId) - 1);
          started.running = undefined;
          this.startNext();
        });
    }
  }

  private findNext(): DownloadJob | undefined {
    let first: DownloadJob | undefined;
    if ([...this.active.values()].reduce((sum, count) => sum + count, 0) >= MOST_AT_ONCE) {
      return undefined;
    }
    for (const job of this.jobs.values()) {
      // The jobs are in the order in which they were added.
      if (!job.running && this.countActive(job.download.siteId) < PARALLEL && (!first || isBefore(job, first))) {
        first = job;
      }
    }

    return first;
  }

  private countActive(siteId: string): number {
    return this.active.get(siteId) ?? 0;
  }

  /** Whether other downloads of the site are waiting for this one to end. */
  private keepsOthersWaiting({ download: { siteId } }: DownloadJob): boolean {
    return [...this.jobs.values()].some((job) => !job.running && !job.isSlow && job.download.siteId === siteId);
  }

  private async run(job: DownloadJob): Promise<void> {
    const { controller } = job;
    const { origin } = new URL(job.download.url);
    const startedAt = performance.now();
    let reported = startedAt;
    let last: CoreDownloadProgress | undefined;
    let measured: { time: number; loaded: number } | undefined;
    const report = (progress: CoreDownloadProgress): void => {
      const now = performance.now();
      last = progress;
      this.answeredAt.set(origin, now);
      if (now - reported >= PROGRESS_EVERY_MS) {
        reported = now;
        this.notify(job, { action: 'progress', progress });
      }
      measured ??= { time: now, loaded: progress.loaded };
      const duration = now - measured.time;
      if (duration >= CoreDownloadQueue.patience) {
        const isSlow = ((progress.loaded - measured.loaded) / duration) * 1000 < SLOWEST;
        measured = undefined;
        if (isSlow && controller === job.controller && this.keepsOthersWaiting(job)) {
          job.isSlow = true;
          job.interrupt(POSTPONED);
        }
      }
    };

    try {
      const record = await this.work!(job, report);
      void this.remove([job]);
      // Tells the final size, in case no progress was reported before.
      job.waiters.forEach(({ onProgress }) => last && onProgress?.(last));
      this.notify(job, { action: 'downloaded' });
      this.endWaiting(job, ({ resolve }) => resolve(record));
    } catch (error) {
      if (controller !== job.controller) {
        return;
      }
      // The site may have answered other downloads while this one was tried again and again.
      const isAlone = (this.answeredAt.get(origin) ?? 0) > (startedAt + performance.now()) / 2;
      const doomed = [...this.jobs.values()].filter(
        (other) => other !== job && !other.running && isDoomed(other.download, job.download, error, isAlone),
      );
      await this.fail([job, ...doomed], error);
    }
  }

  private async cancel(jobs: DownloadJob[]): Promise<void> {
    jobs.forEach(({ controller }) => controller.abort());
    await this.fail(
      jobs.filter(({ running }) => !running),
      new CoreCanceledError(),
    );
    await Promise.all(jobs.map(({ running }) => running));
  }

  private async fail(jobs: DownloadJob[], error: unknown): Promise<void> {
    if (!(error instanceof CoreCanceledError)) {
      this.logger.debug(`${jobs.length} downloads have failed`, error);
    }
    await this.remove(jobs);
    for (const job of jobs) {
      this.notify(job, { action: 'failed', error });
      this.endWaiting(job, ({ reject }) => reject(error));
    }
  }

  /**
   * Takes downloads out of the queue, and resolves when they are out of the database as well. The rows of many are
   * deleted together.
   */
  private remove(jobs: DownloadJob[]): Promise<void> {
    jobs.forEach(({ key }) => this.jobs.delete(key));
    this.ended.push(...jobs);

    return (this.forgetting ??= this.forgetEnded());
  }

  private async forgetEnded(): Promise<void> {
    do {
      // Some of the files may have been queued again meanwhile.
      const ended = this.ended.splice(0).filter(({ key }) => !this.jobs.has(key));
      try {
        await this.db.executeBatch(
          ended.map(({ download: { siteId, fileId } }) => [
            `DELETE FROM ${QUEUE_TABLE.name} WHERE siteId = ? AND fileId = ?`,
            [siteId, fileId],
          ]),
        );
      } catch (error) {
        // After a restart the queue finds that the file is there already.
        this.logger.warn('Finished downloads could not be taken out of the queue', error);
      }
    } while (this.ended.length);
    this.forgetting = undefined;
  }

  private endWaiting(job: DownloadJob, tell: (waiter: Waiter) => void): void {
    const waiters = [...job.waiters];
    job.waiters.clear();
    waiters.forEach(tell);
  }

  private notify(job: DownloadJob, data: CoreFileEventData): void {
    if (data.progress) {
      job.waiters.forEach(({ onProgress }) => onProgress?.(data.progress!));
    }
    const name = fileEventName(job.download.siteId, job.download.fileId);
    // Each event in Angular's zone makes all screens check for changes, so events that nobody listens to are left out.
    if (this.events.hasObservers(name)) {
      this.zone.run(() => this.events.trigger(name, data));
    }
  }
}

function isBefore(job: DownloadJob, other: DownloadJob): boolean {
  return job.isSlow === other.isSlow ? job.download.priority > other.download.priority : other.isSlow;
}

/**
 * Whether a waiting download would fail for the same reason as another one, and needn't be tried.
 *
 * @param isAlone The site does send the files of other downloads.
 */
function isDoomed(download: QueuedDownload, failed: QueuedDownload, error: unknown, isAlone: boolean): boolean {
  switch (error instanceof CoreWSError && error.errorcode) {
    case 'notenoughspace':
      return true;
    case 'invalidtoken':
      return download.siteId === failed.siteId;
    case 'networkerror':
      return !isAlone && new URL(download.url).origin === new URL(failed.url).origin;
    default:
      return false;
  }
}

/** Gives nothing for a damaged row, so that the others can still be downloaded. */
function readRow(row: QueueRow): QueuedDownload | undefined {
  try {
    // The database stores missing values as null.
    const known = Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null)) as unknown as QueueRow;
    const links: unknown = JSON.parse(row.links || '[]');

    return URL.canParse(row.url) && Array.isArray(links)
      ? { ...known, links, force: !!row.force, isexternalfile: !!row.isexternalfile }
      : undefined;
  } catch {
    return undefined;
  }
}

function keyOf(siteId: string, fileId: string): string {
  return `${siteId}/${fileId}`;
}

function merge(known: QueuedDownload, further: QueuedDownload): void {
  known.links.push(...further.links.filter((link) => !known.links.some((owner) => isSameOwner(owner, link))));
  known.priority = Math.max(known.priority, further.priority);
  known.path = further.path ?? known.path;
  known.revision = further.revision ?? known.revision;
  known.timemodified = further.timemodified ?? known.timemodified;
  known.maxsize =
    known.maxsize === undefined || further.maxsize === undefined ? undefined : Math.max(known.maxsize, further.maxsize);
  known.force ||= further.force;
}
