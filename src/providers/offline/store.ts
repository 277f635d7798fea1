import { Injectable, inject } from '@angular/core';

import { CoreError, CoreWSError } from '@classes/errors';

import { CoreEventsProvider } from '../events';
import { CoreFilterProvider } from '../filter/filter';
import { CoreLoggerProvider } from '../logger';
import { CoreSitesProvider } from '../sites';
import { CoreTranslateProvider } from '../translate';
import { forgetFileKeys } from '../utils/file-names';
import { isEmptyMarkup } from '../utils/html';
import { CoreOfflineEvents } from './events';
import { CoreOfflineFeatures } from './features';
import { CoreOfflineFiles } from './files';
import {
  type CoreOfflineDraft,
  type CoreOfflineFormat,
  type CoreOfflineItem,
  type CoreOfflineNewWork,
  runningTime,
  textsIn,
  toItem,
} from './item';
import { OfflineRows, type OfflineWork, goOn } from './rows';
import type { CoreOfflineDescription, CoreSyncBaseProvider } from './sync-base';
import type { OfflineRow } from './table';

const DAY = 24 * 60 * 60 * 1000;
/** How long drafts are kept that were never saved, in milliseconds. */
const DRAFT_LIFETIME = 90 * DAY;
/** How long what the site has can be changed as the same piece, in milliseconds. A form may stay open for long. */
const SENT_LIFETIME = 30 * DAY;
/**
 * How long the device keeps the files of what the site has, in milliseconds. Until a screen has read them from the site,
 * the forms that it opens send these again.
 */
const SENT_FILES_LIFETIME = DAY;

/**
 * Stores the offline work of all features on the device and reads it again. There is saved work, which will be sent,
 * there are drafts, which belong to forms and are never sent, and there is what the site has taken lately.
 */
@Injectable({ providedIn: 'root' })
export class CoreOfflineStore {
  private readonly events = inject(CoreEventsProvider);
  private readonly features = inject(CoreOfflineFeatures);
  private readonly files = inject(CoreOfflineFiles);
  private readonly filters = inject(CoreFilterProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreOfflineStore');
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  /**
   * Functions by which open forms say whether they show what happens to an item. Then the user needn't be told in
   * another way.
   */
  readonly forms = new Set<(siteId: string, localId: number) => boolean>();

  /**
   * Gives saved work in the order in which it was begun. Work that can't be read any more is only in `getAll`.
   *
   * @param since Also gives work that the site has taken after this moment, first, for screens that show an older answer.
   */
  async getItems(
    siteId: string,
    component: string,
    syncId?: number | string,
    format?: CoreOfflineFormat,
    since = Infinity,
  ): Promise<CoreOfflineItem[]> {
    const rows = await this.rowsOf(siteId);
    const found = await rows.getSaved(
      component,
      syncId === undefined ? undefined : JSON.stringify(syncId),
      runningTime(since),
    );

    return (
      found
        .map((row) => toItem(row, siteId, format))
        .filter(({ unreadable }) => unreadable === undefined)
        // Lists show what the site has, and not what its user is making of that.
        .map((item) => (item.isTaken ? { ...item, draft: undefined } : item))
    );
  }

  /** Finds the item that a form edits, by its own id or by its key. The site may have it by now (`isTaken`). */
  async getForForm(
    siteId: string,
    component: string,
    { localId, key, format }: { localId?: number; key?: string; format?: CoreOfflineFormat },
  ): Promise<CoreOfflineItem | undefined> {
    const rows = await this.rowsOf(siteId);
    const [row] = await rows.get({ component, removed: 0, ...(localId ? { id: -localId } : { key }) });
    const item = row && toItem(row, siteId, format);

    return item?.unreadable === undefined ? item : undefined;
  }

  /** Gives the items that have a draft, with one sync id or all. */
  async getDrafts(
    siteId: string,
    component: string,
    syncId: number | string | undefined,
    format: CoreOfflineFormat,
  ): Promise<CoreOfflineItem[]> {
    const rows = await this.rowsOf(siteId);
    const found = await rows.getDrafts(component, syncId === undefined ? undefined : JSON.stringify(syncId));

    return found.map((row) => toItem(row, siteId, format)).filter(({ draft }) => draft);
  }

  /** Gives everything that the user would miss on a site. Work without a name is left out. */
  async getAll(siteId: string): Promise<CoreOfflineItem[]> {
    const rows = await this.rowsOf(siteId);
    const found = await rows.getUnsent();
    const items = await Promise.all(
      found.map(async (row) => {
        const feature = await this.getFeature(row.component);
        const item = toItem(row, siteId, feature?.format);

        if (item.isNewer) {
          return { ...item, problem: { ...item.problem, message: this.needsNewerText } };
        }

        return feature && item.unreadable === undefined
          ? item
          : { ...item, isRefused: true, problem: { ...item.problem, message: this.unreadableText } };
      }),
    );
    const descriptions = await Promise.all(items.map((item) => this.describe(item)));

    return items.filter((_, index) => descriptions[index].name);
  }

  /**
   * Gives the name of an item, and the text as its user has written it last. What is known from the time of a refusal is
   * kept, because the activity may be gone since.
   */
  async describe(item: CoreOfflineItem): Promise<CoreOfflineDescription> {
    const { component, siteId, files, problem, draft, unreadable } = item;
    if (problem?.name) {
      return draft ? { ...problem, text: (await this.describe({ ...item, problem: undefined })).text } : problem;
    }
    const written = (draft ?? item).work;
    const name = this.translate.instant('core.offline.unnamed');
    const feature = await this.getFeature(component);
    try {
      if (feature && unreadable === undefined) {
        const given = (await feature.describe(written, siteId)) ?? {};
        const description = { ...given, name: this.filters.plain(given.name) || given.name };
        const isEmpty = isEmptyMarkup(description.text) && !files.length && !draft?.files.length;

        // What somebody has written counts before it has a title, too.
        return description.name || isEmpty ? description : { ...description, name };
      }
    } catch (error) {
      this.logger.warn(`"${component}" can't describe its work`, error);
    }

    return {
      name,
      text: textsIn(unreadable ?? JSON.stringify(written ?? '')),
    };
  }

  get unreadableText(): string {
    return this.translate.instant('core.offline.unreadable');
  }

  get needsNewerText(): string {
    return this.translate.instant('core.offline.needsnewer');
  }

  /**
   * Gives the time of the site, in milliseconds. Work is stored with it, because the site compares it with deadlines.
   */
  async now(siteId: string): Promise<number> {
    return (await this.sites.getSite(siteId)).now();
  }

  /** Stores work that is to be sent, in place of the item that it changes. */
  async keep(siteId: string, work: CoreOfflineNewWork): Promise<OfflineRow> {
    const { localId, component, files = [], knownAt, replaces, isFromForm } = work;
    const rows = await this.rowsOf(siteId);
    const callid = crypto.randomUUID();
    await this.spareNewer(siteId, work);
    await this.convertBase(rows, siteId, work);

    await this.files.whileStored(callid, async () => {
      const row: OfflineWork = {
        ...this.describeRow(work, callid, await this.now(siteId)),
        work: forgetFileKeys(JSON.stringify(work.work)),
        files: JSON.stringify(await this.files.copy(files, siteId, callid)),
      };
      if (!isFromForm && (localId || row.key)) {
        const [known] = await rows.get(localId ? { id: -localId } : { component, key: row.key });
        row.draft = goOn(known?.draft, callid);
      }
      if (localId && (await this.isKeyTaken(-localId, row, rows))) {
        // Two forms on one screen were editing the same thing.
        await rows.store(row);
        await rows.discardDraft(-localId);
      } else if (!localId || !(await rows.change(-localId, row, knownAt, replaces))) {
        const [newer] = localId ? await rows.get({ id: -localId }) : [];
        if (newer) {
          const { name, text } = await this.describe({
            ...toItem(newer, siteId, work.format),
            problem: undefined,
            draft: undefined,
          });
          const message = `${this.translate.instant('core.form.theirs')} ${this.filters.plain(text || name)}`;
          throw new CoreWSError('savedelsewhere', message);
        }
        await rows.store(row, isFromForm ? null : replaces);
      }
    });
    // Another tab may have taken the data just then, and changed the same work.
    const [row = (await rows.get(localId ? { id: -localId } : { component, key: String(work.key) }))[0]] =
      await rows.get({ callid });
    if (row.callid !== callid && !isFromForm && replaces !== undefined) {
      throw new CoreWSError('savedelsewhere', this.translate.instant('core.form.theirs'));
    }
    this.tellChange(row, siteId);
    if (localId || row.key !== null) {
      // The earlier version may have had other files.
      await this.tidyFiles(siteId);
    }

    return row;
  }

  /**
   * Stores the current content of a form as a draft.
   *
   * @returns The item's id, and the stored copies of the files.
   */
  async keepDraft(
    siteId: string,
    work: CoreOfflineNewWork,
  ): Promise<Pick<CoreOfflineDraft, 'files'> & { localId: number }> {
    const { localId, files = [], page, knownAt, replaces } = work;
    const rows = await this.rowsOf(siteId);
    const callid = crypto.randomUUID();

    return this.files.whileStored(callid, async () => {
      const time = await this.now(siteId);
      const kept = await this.files.copy(files, siteId, callid);
      const row: OfflineWork = {
        ...this.describeRow(work, callid, time),
        work: 'null',
        files: '[]',
      };
      const newest = (await work.newest?.()) ?? work.work;
      const draft = JSON.stringify({ work: newest, files: kept, time, page, version: row.version, replaces });
      if (localId && (await rows.changeDraft(draft, row, -localId, knownAt))) {
        return { localId, files: kept };
      }
      const id = await rows.beginDraft(draft, row);
      this.tellChange(row, siteId);

      return { localId: -id, files: kept };
    });
  }

  /** Deletes the draft of an item. What was saved before stays. */
  async discardDraft({
    siteId,
    localId,
    component,
    syncId,
  }: Pick<CoreOfflineItem, 'siteId' | 'localId' | 'component' | 'syncId'>): Promise<void> {
    await (await this.rowsOf(siteId)).discardDraft(-localId);
    this.tellChange({ component, syncid: JSON.stringify(syncId) }, siteId);
    await this.tidyFiles(siteId);
  }

  /**
   * Deletes drafts that are so old that nobody will need them. Until then they are listed under "Not sent yet". What the
   * site has goes, too. Called only when the site has told the time.
   */
  async forgetOld(siteId: string): Promise<void> {
    const now = await this.now(siteId);
    await (await this.rowsOf(siteId)).forget(now, now - DRAFT_LIFETIME, runningTime() - SENT_LIFETIME);
    await this.tidyFiles(siteId);
  }

  /** Rejects when this would replace work that only a newer version of the application can read. */
  async spareNewer(
    siteId: string,
    { component, localId, key, format }: Pick<CoreOfflineNewWork, 'component' | 'localId' | 'key' | 'format'>,
  ): Promise<void> {
    const rows = await this.rowsOf(siteId);
    const found = [
      ...(localId ? await rows.get({ id: -localId }) : []),
      ...(key === undefined ? [] : await rows.get({ component, key: String(key) })),
    ];
    if (found.some((row) => toItem(row, siteId, format).isNewer)) {
      throw new CoreError(this.needsNewerText);
    }
  }

  /** What the user's change started from stays in its row, which gets the format of the new version. */
  private async convertBase(rows: OfflineRows, siteId: string, { localId, format }: CoreOfflineNewWork): Promise<void> {
    const [row] = localId ? await rows.get({ id: -localId }) : [];
    if (row && format && row.version < format.version) {
      await rows.keepConverted(row, toItem(row, siteId, format), format.version);
    }
  }

  private describeRow(
    { component, key, syncId, base, format }: CoreOfflineNewWork,
    callid: string,
    time: number,
  ): Omit<OfflineWork, 'work' | 'files'> {
    return {
      callid,
      component,
      key: key === undefined ? null : String(key),
      syncid: JSON.stringify(syncId),
      time,
      base: base ? JSON.stringify(base) : null,
      version: format?.version ?? 1,
    };
  }

  private async isKeyTaken(id: number, { component, key }: OfflineWork, rows: OfflineRows): Promise<boolean> {
    return typeof key === 'string' && (await rows.get({ component, key })).some((row) => row.id !== id);
  }

  /** Tells screens that something was stored, sent, refused or removed. */
  tellChange(
    { component, syncid }: Pick<OfflineRow, 'component' | 'syncid'>,
    siteId: string,
    isUnderWay?: boolean,
  ): void {
    this.events.trigger(CoreOfflineEvents.CHANGED, { component, syncId: JSON.parse(syncid), isUnderWay }, siteId);
  }

  async tidyFiles(siteId: string): Promise<void> {
    await this.files.tidy(siteId, async () =>
      (await this.rowsOf(siteId)).getFiles(runningTime() - SENT_FILES_LIFETIME),
    );
  }

  async rowsOf(siteId: string): Promise<OfflineRows> {
    return new OfflineRows(await this.sites.getSiteDb(siteId));
  }

  /** Gives nothing when the feature is no longer part of the application. */
  private getFeature(component: string): Promise<CoreSyncBaseProvider<any, any> | undefined> {
    return this.features.getSync(component).catch(() => undefined);
  }
}
