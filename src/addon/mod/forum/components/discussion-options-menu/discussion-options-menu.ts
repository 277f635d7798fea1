import { Component, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonModForumHelperProvider } from '../../providers/helper';
import type { AddonModForumDiscussionRecord, AddonModForumDiscussionState } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonForumDiscussionOptionsMenuComponent: { discussion: AddonModForumDiscussionRecord; canPin: boolean };
  }
}

/** Locks, pins and stars a discussion of the list. */
@Component({
  selector: 'addon-forum-discussion-options-menu',
  imports: [CoreComponentsModule, CorePipesModule],
  templateUrl: 'discussion-options-menu.html',
  styleUrl: '../menu.scss',
})
export class AddonForumDiscussionOptionsMenuComponent {
  private readonly params = inject(CoreNavParams<'AddonForumDiscussionOptionsMenuComponent'>).data;
  readonly discussion = this.params.discussion;
  readonly canPin = this.params.canPin;

  private readonly helper = inject(AddonModForumHelperProvider);
  private readonly popover = inject(CoreModalRef);

  setLockState(locked: boolean): Promise<void> {
    return this.change({ locked });
  }

  setPinState(pinned: boolean): Promise<void> {
    return this.change({ pinned });
  }

  toggleFavouriteState(starred: boolean): Promise<void> {
    return this.change({ starred });
  }

  private async change(state: AddonModForumDiscussionState): Promise<void> {
    await this.helper.changeDiscussion(this.discussion, state);
    await this.popover.dismiss();
  }
}
