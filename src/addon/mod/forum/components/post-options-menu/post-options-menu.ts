import { Component, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import type { AddonModForumShownPost } from '../post/post';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonForumPostOptionsMenuComponent: { post: AddonModForumShownPost };
  }
}

/** What can be done with a post. It gives back "edit" or "delete", for the post to do. */
@Component({
  selector: 'addon-forum-post-options-menu',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule],
  templateUrl: 'post-options-menu.html',
  styleUrl: '../menu.scss',
})
export class AddonForumPostOptionsMenuComponent {
  readonly post: AddonModForumShownPost = inject(CoreNavParams<'AddonForumPostOptionsMenuComponent'>).get('post');
  readonly canEdit = !!this.post.item || !!this.post.canedit;
  readonly canDelete = !!this.post.item || !!this.post.candelete;
  readonly wordCount = this.post.wordcount;
  readonly url = this.post.url;

  private readonly popover = inject(CoreModalRef);

  editPost(): void {
    void this.popover.dismiss('edit');
  }

  deletePost(): void {
    void this.popover.dismiss('delete');
  }

  dismiss(): void {
    void this.popover.dismiss();
  }
}
