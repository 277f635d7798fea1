import type { CoreAttachment } from '@classes/attachment';
import type { ServerAnswer, ServerFunctionName, ServerParams } from '@classes/server';
import type { CoreSite } from '@classes/site';

import type { OfflineRow } from './table';

/** A piece of the user's work. */
export interface CoreOfflineItem<Work = any> {
  /** An id below 0 that is never used again. It stands for the id that the site hasn't given yet. */
  localId: number;
  component: string;
  siteId: string;
  syncId: number | string;
  /** Another one with each time that it is saved. */
  callid: string;
  work: Work;
  files: CoreAttachment[];
  /** When it was last changed, in milliseconds. */
  time: number;
  /** The site has all that was saved. A list that shows it has an answer from before that. */
  isTaken?: boolean;
  /** When the site last took a version of it, or said what others have made of the same, by `performance.now()`. */
  takenAt?: number;
  /** The site's answer to the newest version that it has, with the id of what was created. */
  answer?: any;
  /** Why the site didn't take the work the last time. */
  problem?: CoreOfflineProblem;
  /** The site has refused the work. It is only sent again when the user wants that. */
  isRefused: boolean;
  /** The user has saved the work at some time. Otherwise there is only a draft. */
  isSaved: boolean;
  /** What the user is writing, or has never saved. */
  draft?: CoreOfflineDraft<Work>;
  base?: CoreOfflineBase;
  /** An older version that the site may have, because its answer was lost. */
  sent?: Work;
  /** The stored text of work that this version of the application can't read. `work` is missing then. */
  unreadable?: string;
  /** A newer version of the application has stored the work. Only that version can read and send it. */
  isNewer?: boolean;
}

/** The format of a feature's work, and how older work is brought into it. */
export interface CoreOfflineFormat {
  version: number;
  convert?(work: any, version: number): object;
}

export interface CoreOfflineDraft<Work = any> {
  work: Work;
  files: CoreAttachment[];
  /** In milliseconds. */
  time: number;
  /** The page with the form. */
  page?: { name: string; params: object; isModal?: boolean };
  version?: number;
  /** See `CoreOfflineOptions`. */
  replaces?: string;
}

/** The version on the site that a change started from. */
export interface CoreOfflineBase<Work = any> {
  work: Work;
  files?: CoreAttachment[];
  /** What else the user has relied on, in the form in which the site compares it. */
  seen?: Record<string, unknown>;
}

export interface CoreOfflineProblem {
  message: string;
  /** The name of the work, as the user knows it. */
  name?: string;
  /** What the user has written, to be copied. */
  text?: string;
  /** Where it belongs, below the site's address. */
  link?: string;
  /** The messages for single fields, and the values that somebody else has given them meanwhile. */
  fields?: Record<string, string>;
  theirs?: Record<string, unknown>;
  /** It was made from an old version, so the site would refuse it each time. */
  isOutdated?: boolean;
  /** What is left of a form that is no longer there: it can be copied, but not sent. */
  isOrphan?: boolean;
  /** Since when sending has failed because of an error of the site, in milliseconds. */
  since?: number;
}

/** What the queue's events carry. */
export interface CoreOfflineChange {
  /** Empty when it may be any work, because another tab has had the databases. */
  component: string;
  syncId: number | string;
  /** The site has taken something, and `SETTLED` follows once the rest was sent. Screens ask the site only then. */
  isUnderWay?: boolean;
  /** Whoever reads again because of this adds when that is done. Until then nobody can write. */
  readings?: Promise<unknown>[];
}

/** What a feature can use while it sends a piece of work. */
export interface CoreOfflineSending {
  site: CoreSite;
  siteId: string;
  /** Calls the function that changes the site. If the call is repeated, the site recognises it. */
  write<N extends ServerFunctionName>(name: N, params: ServerParams<N>): Promise<ServerAnswer<N>>;
  files: CoreAttachment[];
  /**
   * Uploads files, each of them only once, however often the work has to be sent.
   *
   * @param field The name of the list, in a form with several.
   * @returns The id of the upload area, for the function that takes the files.
   */
  uploadFiles(field?: string): Promise<number>;
  /** The version that a change started from. The site may have it under another name by now. */
  begun?: any;
}

export interface CoreOfflineOptions {
  /** The item that is changed. */
  localId?: number;
  /** The files of the work. New ones are copied. */
  files?: CoreAttachment[];
  /** The work is only kept in its form. If it is new and the site refuses it, nothing stays on the device. */
  staysInForm?: boolean;
  /** The version that the changes started from, for something that others may change, too. */
  base?: CoreOfflineBase;
  /** The `takenAt` of the item that `base` comes from. What the site has taken since then takes its place. */
  knownAt?: number;
  /** The `callid` of the version that its user has changed; empty if there was none. A newer one stays. */
  replaces?: string;
  /** The page with the form. */
  page?: CoreOfflineDraft['page'];
  /** Gives what a draft holds once its files are copied: its user may have typed on meanwhile. */
  newest?(): Promise<object>;
}

export interface CoreOfflineNewWork extends CoreOfflineOptions {
  component: string;
  syncId: number | string;
  key?: number | string;
  work: object;
  format?: CoreOfflineFormat;
  /** What its form has saved takes the place of the draft. Any other button leaves that as it is. */
  isFromForm?: boolean;
}

/** Whether an item is waiting to be sent: it is neither refused nor still being written. */
export function isWaiting({ isSaved, isRefused, isTaken }: CoreOfflineItem): boolean {
  return isSaved && !isRefused && !isTaken;
}

/** Whether there is only something that its user is still writing, new or on top of what the site has. */
export function isUnfinished({ isSaved, isTaken, draft }: CoreOfflineItem): boolean {
  return !!draft && (!isSaved || !!isTaken);
}

/**
 * What `performance.now()` counts from, and the time by it that all tabs of the browser share. The user can't set it while
 * the application runs.
 */
export function runningTime(now = performance.now()): number {
  return performance.timeOrigin + now;
}

/** Gives the value that is stored in a column. */
export function parse(text: string | null): any {
  return JSON.parse(text ?? 'null') ?? undefined;
}

/** The work was stored by a newer version of the application, which was used here before or runs in another tab. */
class NewerVersionError extends Error {}

/** Brings stored work into the current format. Throws when the work comes from a newer version. */
function convert(work: any, version: number, format?: CoreOfflineFormat): any {
  if (!work || !format || version === format.version) {
    return work;
  }
  if (version > format.version) {
    throw new NewerVersionError();
  }

  return format.convert?.(work, version) ?? work;
}

/**
 * Nobody is shown a problem without a message: the changes of others, while refused work is tried again, or a connection
 * that has broken once.
 */
function toProblem(stored?: CoreOfflineProblem): CoreOfflineProblem | undefined {
  return stored?.message === undefined ? undefined : stored;
}

export function toItem(row: OfflineRow, siteId: string, format?: CoreOfflineFormat): CoreOfflineItem {
  const isTaken = !row.saved && row.earlier !== null;
  const item = {
    localId: -row.id,
    component: row.component,
    siteId,
    callid: row.callid,
    syncId: tryTo(() => parse(row.syncid)) ?? row.syncid,
    time: row.time,
    problem: tryTo(() => toProblem(parse(row.problem))),
    isRefused: !!row.refused,
    isSaved: !!row.saved || isTaken,
    isTaken,
    takenAt: row.taken === null ? undefined : row.taken - performance.timeOrigin,
    answer: tryTo(() => parse(row.earlier)),
  };
  try {
    const draft: CoreOfflineDraft | undefined = parse(row.draft);
    const base: CoreOfflineBase | undefined = parse(row.base);
    const current = <T extends { work: any }>(part: T | undefined, version = row.version): T | undefined =>
      part && { ...part, work: convert(part.work, version, format) };

    return {
      ...item,
      // Rows of earlier versions only had the draft of what the site has.
      work: convert(parse(row.work), row.version, format) ?? (isTaken ? current(base)?.work : undefined),
      files: parse(row.files),
      draft: current(draft, draft?.version),
      base: current(base),
      sent: convert(parse(row.sent)?.work, row.version, format),
    };
  } catch (error) {
    return {
      ...item,
      work: undefined,
      files: tryTo(() => parse(row.files)) ?? [],
      // The draft's page is of no use to somebody who copies what they wrote.
      unreadable: JSON.stringify(tryTo(() => parse(row.draft).work)) ?? row.draft ?? row.work,
      isNewer: error instanceof NewerVersionError,
    };
  }
}

function tryTo<T>(work: () => T): T | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}

/** What the application itself writes into work, under names that nobody would give a field. */
const CODES = /"(component|contextlevel|eventtype|kind|publishstate|timezone)"\s*:\s*"[\w/]*"/g;

/** Finds the texts that a user may have written, in JSON of an unknown form. */
export function textsIn(json: string): string {
  return [...json.replace(CODES, '').matchAll(/"((?:[^"\\]|\\.)*)"(\s*:)?/g)]
    .filter(([text, , isName]) => !isName && /\p{L}/u.test(text))
    .map(([text]) => {
      try {
        return JSON.parse(text);
      } catch {
        return text;
      }
    })
    .join('\n');
}
