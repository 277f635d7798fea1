import { Injectable } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';

import { type CoreOfflineBase, type CoreOfflineChange, type CoreOfflineItem, parse } from './item';

interface Taken {
  item: CoreOfflineItem;
  key: string | null;
}

/**
 * Remembers what the sites have taken since the start of the application, and what they have answered. A screen may
 * still show an answer from before that, and needs this to go on showing the user's work. A form may still be changing
 * such work.
 */
@Injectable({ providedIn: 'root' })
export class CoreOfflineTaken {
  /** Something was stored, sent, refused or removed. */
  static readonly CHANGED = 'offline_work_changed' as CoreSiteEvent<CoreOfflineChange>;
  /** Triggered once when the waiting work with one sync id has been sent or refused, as far as that was possible. */
  static readonly SETTLED = 'offline_work_sent' as CoreSiteEvent<CoreOfflineChange>;

  /** What screens may have to show. */
  private all: Taken[] = [];
  /** All answers, also to work that was changed since. */
  private readonly answers = new Map<string, { answer: string; base?: CoreOfflineBase }>();

  /**
   * @param answer The site's answer to the work, as stored text.
   * @param base The version that the next change of it starts from.
   */
  add(item: CoreOfflineItem, key: string | null, answer: string, base?: CoreOfflineBase): void {
    const { component, siteId, localId } = item;
    this.answers.set(`${siteId}${localId}`, { answer, base });
    // Of several pieces of work with the same key, only the last one counts.
    this.all = this.all.filter(
      ({ item: old, key: oldKey }) =>
        old.siteId !== siteId ||
        (old.localId !== localId && (key === null || old.component !== component || oldKey !== key)),
    );
    const state = { isSaved: true, isRefused: false, isTaken: true, takenAt: performance.now(), problem: undefined };
    this.all.push({ item: { ...item, ...state, answer: parse(answer) }, key });
  }

  /** Forgets an item, because something newer replaces it or the user has taken it back. */
  forget(siteId: string, localId: number): void {
    this.all = this.all.filter(({ item }) => item.siteId !== siteId || item.localId !== localId);
  }

  /** Gives the site's newest answer to an item, as stored text; nothing when the site hasn't taken it since the start. */
  answerTo(siteId: string, localId: number): string | undefined {
    return this.answers.get(`${siteId}${localId}`)?.answer;
  }

  /** Gives the version that the next change of an item starts from. */
  baseOf(siteId: string, localId: number): CoreOfflineBase | undefined {
    return this.answers.get(`${siteId}${localId}`)?.base;
  }

  /** @param since Only what was taken after this moment. */
  get(siteId: string, component: string, syncId: number | string | undefined, since: number): Taken[] {
    return this.all.filter(
      ({ item }) =>
        item.takenAt! > since &&
        item.siteId === siteId &&
        item.component === component &&
        (syncId === undefined || item.syncId === syncId),
    );
  }
}
