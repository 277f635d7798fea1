import type { CoreSiteEvent } from '@classes/events';

import type { CoreOfflineChange } from './item';

/** The events of the queue, for what is loaded before the queue itself. */
export class CoreOfflineEvents {
  /** Something was stored, sent, refused or removed. */
  static readonly CHANGED = 'offline_work_changed' as CoreSiteEvent<CoreOfflineChange>;
  /** Triggered once when the waiting work with one sync id has been sent or refused, as far as that was possible. */
  static readonly SETTLED = 'offline_work_sent' as CoreSiteEvent<CoreOfflineChange>;
}
