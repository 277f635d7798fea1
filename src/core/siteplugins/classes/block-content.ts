/*
 * Connects a block on the screen with the plugin handler that fills it. The block's name leads to
 * an enabled handler of the delegate, and that handler's name to the plugin's record.
 */
import { inject } from '@angular/core';

import type { CoreBlockBaseComponent } from '@core/block/classes/base-component';
import { CoreBlockDelegate } from '@core/block/providers/delegate';

import { CoreSitePluginsProvider } from '../providers/siteplugins';
import type { CoreSitePluginsHandlerRecord } from './handler';

/** Finds what a plugin shows in a block. */
export class CoreSitePluginsBlockContent {
  private readonly delegate = inject(CoreBlockDelegate);
  private readonly sitePlugins = inject(CoreSitePluginsProvider);

  /**
   * Without a block, or without an enabled handler for it, the lookup goes on with an undefined
   * name.
   */
  find({ block }: CoreBlockBaseComponent): CoreSitePluginsHandlerRecord | undefined {
    return this.sitePlugins.getHandlerRecord(this.delegate.getEnabledHandler(block?.name ?? '')?.name);
  }

  /** Which block it is, and where it stands. */
  getArgs({ block, contextLevel, instanceId }: CoreBlockBaseComponent): Record<string, unknown> {
    // `blockid` is the block's own instance, `instanceid` that of the context in which it stands.
    return { blockid: block?.instanceid, contextlevel: contextLevel, instanceid: instanceId };
  }
}
