import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreUserProvider } from '@core/user/providers/user';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import type {
  AddonNotificationsKindProcessorRecord,
  AddonNotificationsKindRecord,
  AddonNotificationsNotificationRecord,
  AddonNotificationsState,
} from '../server';
import { type AddonNotificationsListPart, AddonNotificationsProvider } from './notifications';

/** Prepares notifications for the screen, and saves how the user wants to get them. */
@Injectable({ providedIn: 'root' })
export class AddonNotificationsHelperProvider {
  private readonly notifications = inject(AddonNotificationsProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly users = inject(CoreUserProvider);
  /** The last save of each preference. */
  private readonly saves = new Map<string, Promise<unknown>>();

  async getNotifications(
    from: number,
    count: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonNotificationsListPart> {
    const part = await this.notifications.getNotifications(from, count, siteId, preSets);
    part.items.forEach((notification) => this.formatText(notification));

    return part;
  }

  /** The texts are made for mail too, where lines of hyphens part them. */
  formatText(notification: AddonNotificationsNotificationRecord): void {
    notification.mobiletext = this.textUtils.replaceNewLines(notification.mobiletext.replace(/-{4,}/g, ''), '<br>');
  }

  /** Waits for changes that are on their way, perhaps from a page that was left. */
  async changesSaved(): Promise<void> {
    await Promise.all(this.saves.values());
  }

  /**
   * Switches an output on or off for a kind of notification, and back when the site doesn't take it. All outputs share
   * one preference, so its saves run one after the other.
   */
  async changePreference(
    { preferencekey, processors }: AddonNotificationsKindRecord,
    processor: AddonNotificationsKindProcessorRecord,
    state: AddonNotificationsState,
    siteId: string,
  ): Promise<void> {
    const changed = processor[state];
    const name = `${preferencekey}_${changed.name}`;
    const key = `${siteId} ${name}`;
    changed.checked = !changed.checked;
    changed.updating = true;

    const save = async (): Promise<void> => {
      // Other changes that wait may still fail: they don't count before their turn.
      const delivering = processors.filter(({ [state]: other }) =>
        other.updating && other !== changed ? !other.checked : other.checked,
      );
      try {
        await this.users.updateUserPreference(name, delivering.map((output) => output.name).join() || 'none', siteId);
      } catch (error) {
        // The tap has moved the switch by itself. It only moves back once the page has been drawn with the change.
        await new Promise((resolve) => setTimeout(resolve));
        changed.checked = !changed.checked;
        throw error;
      } finally {
        changed.updating = false;
      }
    };
    const saved = (this.saves.get(key) ?? Promise.resolve()).then(save);
    this.saves.set(
      key,
      saved.catch(() => undefined),
    );
    await saved;
  }
}
