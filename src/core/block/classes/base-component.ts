import { Directive, Input, type OnInit, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreLoggerProvider } from '@providers/logger';

import type { CoreBlockRecord } from '../server';

/**
 * What every component that shows a block has. A block that loads its content says how in `fetchContent` and
 * `invalidateContent`; the pages that hold blocks refresh them through `doRefresh`.
 */
@Directive({
  // What was shown without a connection may be old by now.
  host: { '(window:online)': 'load()' },
})
export abstract class CoreBlockBaseComponent implements OnInit {
  @Input() title = '';
  @Input() block?: CoreBlockRecord;
  @Input() contextLevel = '';
  @Input() instanceId = 0;
  @Input() link?: string;
  @Input() linkParams?: object;
  /** The page that holds the block offers downloads. */
  @Input() downloadEnabled = false;

  loaded = false;
  /** Why the last load failed. What is shown may be incomplete then. */
  error?: unknown;

  /** Shows what is stored at once, however slow the site is, and what is newer as soon as it has come. */
  protected readonly storedFirst: CoreSiteWSPreSets = { acceptStale: true, onNewer: () => void this.load() };
  protected readonly logger = inject(CoreLoggerProvider).getInstance('CoreBlockBaseComponent');

  ngOnInit(): void {
    void this.load();
  }

  /** Loads the block again from the server. It never rejects: a page refreshes all of its blocks at once. */
  async doRefresh(): Promise<void> {
    await this.invalidateContent().catch((error) =>
      this.logger.warn(`What is stored of "${this.block?.name}" could not be marked old`, error),
    );
    await this.load();
  }

  async load(preSets = this.loaded ? {} : this.storedFirst): Promise<void> {
    try {
      await this.fetchContent(preSets);
      this.error = undefined;
    } catch (error) {
      this.error = error ?? true;
      this.logger.warn(`The block "${this.block?.name}" could not be loaded`, error);
    }
    this.loaded = true;
  }

  /** @param _preSets For everything that is read from the site. */
  protected async fetchContent(_preSets: CoreSiteWSPreSets): Promise<void> {
    // Blocks that show only what they are given load nothing.
  }

  protected async invalidateContent(): Promise<void> {
    // See fetchContent.
  }
}
