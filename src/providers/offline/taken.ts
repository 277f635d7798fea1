import { Injectable } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';

import type { CoreOfflineChange, CoreOfflineItem } from './item';

interface Taken {
  item: CoreOfflineItem;
  key: string | null;
}

/**
 * Remembers what the sites have taken since the start of the application. A screen may still show an answer from before
 * that, and needs this to go on showing the user's work.
 */
@Injectable({ providedIn: 'root' })
export class CoreOfflineTaken {
  /** Something was stored, sent, refused or removed. */
  static readonly CHANGED = 'offline_work_changed' as CoreSiteEvent<CoreOfflineChange>;
  /** Triggered once when the waiting work with one sync id has been sent or refused, as far as that was possible. */
  static readonly SENT = 'offline_work_sent' as CoreSiteEvent<CoreOfflineChange>;

  private all: Taken[] = [];

  /** @param answer The site's answer to the work. */
  add(item: CoreOfflineItem, key: string | null, answer: unknown): void {
    const { component, siteId, localId } = item;
    // Of several pieces of work with the same key, only the last one counts.
    this.all = this.all.filter(
      ({ item: old, key: oldKey }) =>
        old.siteId !== siteId ||
        (old.localId !== localId && (key === null || old.component !== component || oldKey !== key)),
    );
    const state = { isSaved: true, isRefused: false, isTaken: true, takenAt: performance.now(), problem: undefined };
    this.all.push({ item: { ...item, ...state, answer }, key });
  }

  /** Forgets an item, because something newer replaces it or the user has taken it back. */
  forget(siteId: string, localId: number): void {
    this.all = this.all.filter(({ item }) => item.siteId !== siteId || item.localId !== localId);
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
