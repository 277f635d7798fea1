/*
 * Registers a table for sites when it is created and, when `load()` is called, starts the server
 * of stored files and brings back the stored notifications.
 */
import { Injectable, inject } from '@angular/core';

import { StoredFilesServer } from '@platform/files/stored-files-server';
import { LocalNotifications } from '@platform/plugins';
import { CoreInitDelegate, type CoreInitHandler } from '@providers/init';
import { CoreSitesProvider } from '@providers/sites';

import type { LocalNotificationsMock } from './local-notifications';

/** Loads the stand-ins that need it, while the application starts. */
@Injectable({ providedIn: 'root' })
export class CoreEmulatorHelperProvider implements CoreInitHandler {
  readonly name = 'CoreEmulator';
  readonly priority = CoreInitDelegate.MAX_RECOMMENDED_PRIORITY + 100;
  readonly blocking = false;

  /**
   * The cast holds only where `LocalNotifications` is provided by `LocalNotificationsMock`, whose
   * `load()` is called below.
   */
  private readonly notifications = inject(LocalNotifications) as LocalNotificationsMock;
  private readonly server = inject(StoredFilesServer);

  constructor() {
    // With `component` as the primary key, the table holds at most one row for a component.
    inject(CoreSitesProvider).registerSiteTableSchemas([
      {
        name: 'core_emulator_last_received_notification',
        columns: [
          { name: 'component', type: 'TEXT', primaryKey: true },
          { name: 'id', type: 'INTEGER' },
          { name: 'timecreated', type: 'INTEGER' },
        ],
      },
    ]);
  }

  async load(): Promise<void> {
    // The first screen doesn't wait for it.
    this.server.startLater();
    await this.notifications.load();
  }
}
