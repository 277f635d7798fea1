import { Directive, Input, type OnInit } from '@angular/core';

import type { CoreLoader } from '@providers/loader/loader';

import type { CoreBlockRecord } from '../server';

/** What every component that shows a block has. The pages that hold blocks refresh them through `doRefresh`. */
@Directive()
export abstract class CoreBlockBaseComponent implements OnInit {
  @Input() title = '';
  @Input() block?: CoreBlockRecord;
  @Input() contextLevel = '';
  @Input() instanceId = 0;
  @Input() link?: string;
  @Input() linkParams?: object;
  /** The page that holds the block offers downloads. */
  @Input() downloadEnabled = false;

  /** What the block loads; nothing where it shows only what it is given. */
  content?: CoreLoader<any>;

  get loaded(): boolean {
    return this.content?.loaded ?? true;
  }

  ngOnInit(): void {
    void this.content?.load();
  }

  /** It never rejects: a page refreshes all of its blocks at once. */
  async doRefresh(): Promise<void> {
    await this.content?.refresh();
  }
}
