import type { CoreAttachment } from '@classes/attachment';
import type { ServerAnswer, ServerFunctionName, ServerParams } from '@classes/server';
import type { CoreSite } from '@classes/site';

import type { OfflineRow } from './table';

/** Work of the user that the site doesn't have yet. */
export interface CoreOfflineItem<Work = any> {
  /** Below 0, and never used again: stands for the id that the site hasn't given yet. */
  localId: number;
  component: string;
  siteId: string;
  syncId: number | string;
  work: Work;
  files: CoreAttachment[];
  /** When it was last changed, in milliseconds. */
  time: number;
  /** The site has it. Only the answers that are shown don't know of it yet. */
  isTaken?: boolean;
  /** When, on the device's running clock. */
  takenAt?: number;
  /** What the site said to the last version that it has. What it has made of it stands there, with its id. */
  answer?: any;
  /** Why the site didn't take it the last time. */
  problem?: CoreOfflineProblem;
  /** The site won't take it: it is sent again only when the user wants that. */
  isRefused: boolean;
  /** It waits, or was refused. Otherwise it is being written. */
  isSaved: boolean;
  /** What its writer is making of it. */
  draft?: CoreOfflineDraft<Work>;
  base?: CoreOfflineBase;
  /** An older version that the site may have got, since its answer was lost. */
  sent?: Work;
  /** `localId` of what the site has refused, and has to get before this. */
  waitsFor?: number;
  /** What is stored of work that this version of the application can't read. `work` is missing then. */
  unreadable?: string;
  /** A newer version of the application has stored it, which alone can read it, and sends it. */
  isNewer?: boolean;
}

/** What a feature's work looks like, and how it becomes that after an update of the application. */
export interface CoreOfflineFormat {
  version: number;
  convert?(work: any, version: number): object;
}

export interface CoreOfflineDraft<Work = any> {
  work: Work;
  files: CoreAttachment[];
  /** In milliseconds. */
  time: number;
  /** The way back to the form. */
  page?: { name: string; params: object; isModal?: boolean };
  version?: number;
}

/** What a change was made from. */
export interface CoreOfflineBase<Work = any> {
  work: Work;
  files?: CoreAttachment[];
  /** What else its writer has gone by, as the site compares it. */
  seen?: Record<string, unknown>;
}

export interface CoreOfflineProblem {
  message: string;
  /** What the user calls the work. */
  name?: string;
  /** What the user has written, to be copied. */
  text?: string;
  /** Where it belongs, below the site's address. */
  link?: string;
  /** What is wrong with each field, and what somebody else has made of it meanwhile. */
  fields?: Record<string, string>;
  theirs?: Record<string, unknown>;
  /** What it was to come after has been taken back, so it can't be sent at all. */
  isOrphan?: boolean;
  /** Since when the site fails over it, in milliseconds. */
  since?: number;
}

/** What the queue's events carry. */
export interface CoreOfflineChange {
  component: string;
  syncId: number | string;
}

/** What a feature has at hand while it sends a piece of work. */
export interface CoreOfflineSending {
  site: CoreSite;
  siteId: string;
  /** Calls the one function that changes the site. The site knows it when it comes again. */
  write<N extends ServerFunctionName>(name: N, params: ServerParams<N>): Promise<ServerAnswer<N>>;
  files: CoreAttachment[];
  /**
   * Brings files to the site, each of them once, however often the work has to be sent.
   *
   * @param field The list's name, where a form has several.
   * @returns The id of their area, for the function that takes them.
   */
  uploadFiles(field?: string): Promise<number>;
  /** What the site answered to the work that this one comes after. */
  parent?: any;
  /** What a change was made from: the site may have it under another name by now. */
  begun?: any;
}

export interface CoreOfflineOptions {
  /** Changes this item, which a screen has opened again. */
  localId?: number;
  /** The list of a form's files. Those that are new are copied. */
  files?: CoreAttachment[];
  /** `localId` of what has to be on the site first, such as the post that a reply answers. */
  after?: number;
  /** A form shows the work until it is saved. What is new and refused stays there alone, to be sent as something new. */
  staysInForm?: boolean;
  /** The work changes something that others may change too, and was made from this. */
  base?: CoreOfflineBase;
  /** Where a form stands. */
  page?: CoreOfflineDraft['page'];
}

export interface CoreOfflineNewWork extends CoreOfflineOptions {
  component: string;
  syncId: number | string;
  key?: number | string;
  work: object;
  format?: CoreOfflineFormat;
}

/** It is to be sent by itself: neither refused nor still being written. */
export function isWaiting({ isSaved, isRefused, isTaken }: CoreOfflineItem): boolean {
  return isSaved && !isRefused && !isTaken;
}

/** What its writer wants is shown as done: the site has it, or will have it. */
export function isInForce({ isSaved, isRefused }: CoreOfflineItem): boolean {
  return isSaved && !isRefused;
}

/** What a column holds. */
export function parse(text: string | null): any {
  return JSON.parse(text ?? 'null') ?? undefined;
}

/** A newer version has stored it: it ran here before, or runs in another tab. */
class NewerVersionError extends Error {}

/** Work that an older version of the application has stored, as this one knows it. Throws when nobody does. */
function convert(work: any, version: number, format?: CoreOfflineFormat): any {
  if (!work || !format || version === format.version) {
    return work;
  }
  if (version > format.version) {
    throw new NewerVersionError();
  }

  return format.convert?.(work, version) ?? work;
}

export function toItem(row: OfflineRow, siteId: string, format?: CoreOfflineFormat): CoreOfflineItem {
  const item = {
    localId: -row.id,
    component: row.component,
    siteId,
    syncId: tryTo(() => parse(row.syncid)) ?? row.syncid,
    time: row.time,
    problem: tryTo(() => parse(row.problem)),
    isRefused: !!row.refused,
    isSaved: !!row.saved,
    answer: tryTo(() => parse(row.earlier)),
  };
  try {
    const draft: CoreOfflineDraft | undefined = parse(row.draft);
    const base: CoreOfflineBase | undefined = parse(row.base);
    const current = <T extends { work: any }>(part: T | undefined, version = row.version): T | undefined =>
      part && { ...part, work: convert(part.work, version, format) };

    return {
      ...item,
      work: convert(parse(row.work), row.version, format),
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
      unreadable: row.draft ?? row.work,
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

/** What somebody may have written, in JSON of unknown form. */
export function textsIn(json: string): string {
  return [...json.matchAll(/"((?:[^"\\]|\\.)*)"(\s*:)?/g)]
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
