import { Injectable, inject } from '@angular/core';

import { CoreConfigConstants } from '@configconstants';

import { CoreConfigProvider } from './config';
import { lazyService } from './features';
import { CoreInitDelegate, type CoreInitHandler } from './init';
import type { CoreUpdateManagerProvider } from './update-manager';

/** The setting that holds the version which the stored data fits. */
export const VERSION_APPLIED = 'version_applied';

/** Updates stored data at the first start of a new version. The code for that is only loaded then. */
@Injectable({ providedIn: 'root' })
export class CoreUpdatesProvider implements CoreInitHandler {
  readonly name = 'CoreUpdateManager';
  readonly priority = CoreInitDelegate.MAX_RECOMMENDED_PRIORITY + 300;
  readonly blocking = true;

  private readonly config = inject(CoreConfigProvider);
  private readonly getManager = lazyService(() => import('./update-manager').then((m) => m.CoreUpdateManagerProvider));
  private readonly preparations: ((manager: CoreUpdateManagerProvider) => void)[] = [];

  /** Lets features register their own updates. */
  prepare(preparation: (manager: CoreUpdateManagerProvider) => void): void {
    this.preparations.push(preparation);
  }

  async load(): Promise<void> {
    if (Number(await this.config.get(VERSION_APPLIED, 0)) !== CoreConfigConstants.versioncode) {
      const manager = await this.getManager();
      this.preparations.forEach((preparation) => preparation(manager));
      await manager.load();
    }
  }
}
