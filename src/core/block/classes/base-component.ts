import { Directive, Input, type OnInit, inject } from '@angular/core';

import { CoreLoggerProvider } from '@providers/logger';

import type { CoreBlockRecord } from '../server';

/**
 * What every component that shows a block has. A block that loads its content says how in `fetchContent` and
 * `invalidateContent`; the pages that hold blocks refresh them through `doRefresh`.
 */
@Directive()
export abstract class CoreBlockBaseComponent implements OnInit {
  @Input() title = '';
  @Input() block?: CoreBlockRecord;
  @Input() contextLevel = '';
  @Input() instanceId = 0;
  @Input() link?: string;
  @Input() linkParams?: Record<string, unknown>;
  /** The page that holds the block offers downloads. */
  @Input() downloadEnabled = false;

  loaded = false;
  /** The last load failed, and what is shown may be incomplete. */
  failed = false;
  error?: unknown;

  protected readonly logger = inject(CoreLoggerProvider).getInstance('CoreBlockBaseComponent');

  ngOnInit(): void {
    void this.load();
  }

  /** Loads the block again from the server. It never rejects: a page refreshes all of its blocks at once. */
  async doRefresh(): Promise<void> {
    await this.invalidateContent().catch((error) => this.logger.warn(`The stored data of block "${this.block?.name}" could not be marked old`, error));
    await this.load();
  }

  async load(): Promise<void> {
    try {
      await this.fetchContent();
      this.failed = false;
    } catch (error) {
      this.failed = true;
      this.error = error;
      this.logger.warn(`Block "${this.block?.name}" could not be loaded`, error);
    }
    this.loaded = true;
  }

  protected async fetchContent(): Promise<void> {
    // Blocks that show only what they are given load nothing.
  }

  protected async invalidateContent(): Promise<void> {
    // See fetchContent.
  }
}
