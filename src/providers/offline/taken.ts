import { Injectable } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';

import type { CoreOfflineChange, CoreOfflineItem } from './item';

interface Taken {
  item: CoreOfflineItem;
  key: string | null;
}

/**
 * Remembers since the start of the application what sites have taken. An answer that was asked for before doesn't know of
 * it, and a screen that shows such an answer must not lose sight of it.
 */
@Injectable({ providedIn: 'root' })
export class CoreOfflineTaken {
  /** Something was stored, sent, refused or removed. */
  static readonly CHANGED = 'offline_work_changed' as CoreSiteEvent<CoreOfflineChange>;
  /** What waited under one id was sent or refused, as far as that goes now: once for all of it. */
  static readonly SENT = 'offline_work_sent' as CoreSiteEvent<CoreOfflineChange>;

  private all: Taken[] = [];

  /** @param answer What the site has said to it. */
  add(item: CoreOfflineItem, key: string | null, answer: unknown): void {
    const { component, siteId, localId } = item;
    // Of what the site has once, the last counts.
    this.all = this.all.filter(
      ({ item: old, key: oldKey }) =>
        old.siteId !== siteId ||
        (old.localId !== localId && (key === null || old.component !== component || oldKey !== key)),
    );
    const state = { isSaved: true, isRefused: false, isTaken: true, takenAt: performance.now(), problem: undefined };
    this.all.push({ item: { ...item, ...state, answer }, key });
  }

  /** Something newer stands for it, or the user has taken it back. */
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
