import { inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreRefusedError, type CoreWSError, isRefusal } from '@classes/errors';
import type { ServerAnswer, ServerFunctionName, ServerParams } from '@classes/server';
import type { CoreSite } from '@classes/site';
import { isSame } from '@classes/versions';

import { CoreFileUploaderProvider, type CoreUploadArea, type CoreUploadMemory } from '../fileuploader';
import { CoreLoggerProvider } from '../logger';
import { CoreTranslateProvider } from '../translate';
import { type CoreOfflineBase, type CoreOfflineItem, type CoreOfflineSending, parse } from './item';
import type { OfflineRows } from './rows';
import type { CoreSyncBaseProvider } from './sync-base';
import type { OfflineRow } from './table';
import { captureCall, listOf, mergeFiles, placeInWork, takeFiles } from './changes-of-others';

/** One version of a piece of work that is being sent. */
export interface OfflineDelivery {
  row: OfflineRow;
  /** The item of the row, with its newest `base`. */
  item: CoreOfflineItem;
  rows: OfflineRows;
  site: CoreSite;
  siteId: string;
  feature: CoreSyncBaseProvider<any, any>;
  onProgress(): void;
}

export type OfflineAttemptResult =
  /** The site has taken the work. Without `hasCalled` there was nothing to do on the site. */
  | { state: 'taken'; answer: unknown; hasCalled: boolean }
  | { state: 'failed'; error: unknown }
  /** The attempt has found out what was wrong, and the next one can deal with it. */
  | { state: 'again'; filesOnSite?: CoreAttachment[] };

/** One attempt to send a version of a piece of work. What it finds out on the way only belongs to this attempt. */
export class OfflineAttempt {
  private readonly logger = inject(CoreLoggerProvider).getInstance('OfflineAttempt');
  private readonly translate = inject(CoreTranslateProvider);
  private readonly uploader = inject(CoreFileUploaderProvider);

  /** The version on the site that the user's changes started from, with the files that are there now. */
  private readonly base?: CoreOfflineBase;
  private readonly files: CoreAttachment[];
  /** The id of the upload area of each list of files. */
  private readonly areas = new Map<string, number>();
  private readonly hadArea: boolean;
  private hasCalled = false;
  private answer: unknown;
  /** The files that are on the site because of others, as the refusal of the call has told. */
  private newerFiles?: CoreAttachment[];

  /** @param filesOnSite The files that the site has by now, where others have changed them since the user began. */
  constructor(
    private readonly delivery: OfflineDelivery,
    private readonly filesOnSite?: CoreAttachment[],
  ) {
    const { base, files } = delivery.item;
    this.base = base && { ...base, files: filesOnSite ?? base.files };
    this.files = filesOnSite ? mergeFiles(files, base?.files, filesOnSite) : files;
    this.hadArea = !!delivery.row.area;
  }

  async run(): Promise<OfflineAttemptResult> {
    try {
      await this.letFeatureSend(this.delivery.item.work, {
        files: this.files,
        uploadFiles: (field) => this.uploadFiles(field),
        write: (name, params) => this.write(name, params),
      });
    } catch (error) {
      if (this.answer === undefined) {
        return this.judgeFailure(error);
      }
      this.logger.error(`"${this.delivery.row.component}" failed over the site's answer`, error);
    }

    return { state: 'taken', answer: this.answer, hasCalled: this.hasCalled };
  }

  /**
   * Calls the method of the feature that fits: the site may have nothing of the work, an older version, or something
   * that has to be withdrawn.
   */
  private async letFeatureSend(
    work: any,
    steps: Pick<CoreOfflineSending, 'files' | 'uploadFiles' | 'write'>,
  ): Promise<void> {
    const { row, site, siteId, feature } = this.delivery;
    const sending = { site, siteId, begun: this.base?.work, ...steps };
    const earlier = parse(row.earlier);
    if (row.removed) {
      if (row.earlier !== null) {
        await feature.withdraw?.(work, earlier, sending);
      }
    } else if (row.earlier === null || row.key !== null) {
      await feature.send(work, sending);
    } else if (feature.sendChange) {
      await feature.sendChange(work, earlier, sending);
    } else {
      this.logger.warn(`"${row.component}" can't change what the site has already`);
      throw new CoreRefusedError('sentmeanwhile', this.translate.instant('core.offline.sentmeanwhile'));
    }
  }

  private async uploadFiles(field = ''): Promise<number> {
    const list = listOf(this.files, field);
    const { siteId, onProgress } = this.delivery;
    const itemid = await this.uploader.uploadFiles(list, siteId, { onProgress }, this.uploadMemoryOf(field));
    this.areas.set(field, itemid);

    return itemid;
  }

  /** Stores how much of the files was uploaded, so that a later attempt continues from there. */
  private uploadMemoryOf(field: string): CoreUploadMemory {
    const { row, rows } = this.delivery;

    return {
      get: () => areasOf(row)[field],
      set: (area) => {
        row.area = JSON.stringify({ ...areasOf(row), [field]: area });

        return rows.keepArea(row.callid, row.area);
      },
    };
  }

  /** Makes the one call that changes the site. */
  private async write<N extends ServerFunctionName>(name: N, params: ServerParams<N>): Promise<ServerAnswer<N>> {
    if (this.hasCalled) {
      throw new Error('A piece of work changes one thing on the site');
    }
    this.hasCalled = true;
    const { row, site } = this.delivery;
    try {
      const original = row.removed ? undefined : await this.describeOriginal(name);
      const answer = await site.call(name, params, { callid: row.callid, original });
      this.answer = answer ?? null;

      return answer;
    } catch (error) {
      // A refused call has changed nothing, so the feature may correct it and call again.
      this.hasCalled = !isRefusal(error);
      this.readVersionsOfOthers(error, params);
      throw error;
    }
  }

  /**
   * Makes the same call with the values that the user began with. By comparing the two the site knows what the user has
   * changed.
   */
  private async describeOriginal(name: ServerFunctionName): Promise<object | undefined> {
    const { row, rows, item, feature } = this.delivery;
    const original =
      this.base &&
      (await captureCall(name, this.base, { files: this.files, areas: this.areas }, (before, steps) =>
        this.letFeatureSend(before, steps),
      ));
    // Once the site has new work, others can change it there, and its writer goes on from this version.
    if (this.base || (row.key === null && feature.sendChange)) {
      // The files of others are left out here, because the user hasn't seen them yet.
      await rows.keepSent(row.id, { work: item.work, files: item.files, base: item.base });
    }

    return original;
  }

  /** Reads from a refusal what somebody else has changed. */
  private readVersionsOfOthers(error: unknown, params: object): void {
    const { details } = error as Partial<CoreWSError>;
    if (this.base && details?.theirs) {
      this.newerFiles = takeFiles(details.theirs, params, this.base, this.areas);
      details.theirs = placeInWork(details.theirs, params, this.delivery.feature.toWork);
    }
  }

  private async judgeFailure(error: unknown): Promise<OfflineAttemptResult> {
    const { row, rows } = this.delivery;
    const { errorcode, details } = (error ?? {}) as Partial<CoreWSError>;
    if (this.hadArea && errorcode === 'draftnotfound') {
      // The site deletes uploaded files after a while when no call has used them.
      row.area = null;
      await rows.keepArea(row.callid, null);

      return { state: 'again', filesOnSite: this.filesOnSite };
    }
    const haveFilesChanged = !!this.newerFiles && !isSame(this.newerFiles, this.base!.files);
    if (haveFilesChanged && !Object.keys(details!.theirs!).length) {
      // Changes to files can be merged without asking the user.
      return { state: 'again', filesOnSite: this.newerFiles };
    }
    if (isRefusal(error)) {
      await this.showFilesOfAll(haveFilesChanged ? this.newerFiles : this.filesOnSite);
    }

    return { state: 'failed', error };
  }

  /** Puts the files of everybody into the item, because the user has to decide in the form. */
  private async showFilesOfAll(filesOnSite?: CoreAttachment[]): Promise<void> {
    const { row, rows, item } = this.delivery;
    if (filesOnSite) {
      const merged = mergeFiles(item.files, item.base!.files, filesOnSite);
      await rows.showFiles(row.callid, merged, { ...item.base, files: filesOnSite });
    }
  }
}

/** Gives the state of the uploads, by the names of the lists. Rows of older versions only know a single list. */
function areasOf({ area }: OfflineRow): Record<string, CoreUploadArea | undefined> {
  const known = parse(area) ?? {};

  return 'itemid' in known ? { '': known } : known;
}
