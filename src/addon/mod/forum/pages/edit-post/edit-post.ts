import { Component, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import type { CoreFormStart } from '@components/form/form-record';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonModForumTypedPost } from '../../classes/typed-post';
import { AddonModForumPostFieldsComponent } from '../../components/post-fields/post-fields';
import { AddonModForumProvider } from '../../providers/forum';
import { AddonModForumHelperProvider } from '../../providers/helper';
import { type AddonModForumEditWork, AddonModForumOfflineProvider } from '../../providers/offline';
import type { AddonModForumPostRecord, AddonModForumRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModForumEditPostPage: {
      post: AddonModForumPostRecord;
      component: string;
      componentId?: number;
      forum: Partial<AddonModForumRecord>;
      discussionId: number;
    };
  }
}

/** Where the user changes a post that the site has. */
@Component({
  selector: 'addon-mod-forum-edit-post',
  imports: [
    AddonModForumPostFieldsComponent,
    CoreComponentsModule,
    CorePipesModule,
    FormsModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  template: `<ion-header>
      <ion-toolbar>
        <ion-title>{{ 'addon.mod_forum.yourreply' | translate }}</ion-title>
        <core-close-button slot="end" (click)="form.close()" />
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <form class="core-form core-readable core-padding" [coreForm]="form" [saveText]="'core.savechanges' | translate">
        <addon-mod-forum-post-fields
          [data]="data"
          [component]="component"
          [componentId]="componentId"
          [forum]="forum"
          [(advanced)]="advanced"
        />
      </form>
    </ion-content>`,
  styleUrl: '../../components/form.scss',
})
export class AddonModForumEditPostPage {
  private readonly forums = inject(AddonModForumProvider);
  private readonly params = inject(CoreNavParams<'AddonModForumEditPostPage'>).data;
  readonly component = this.params.component;
  readonly componentId = this.params.componentId;
  readonly forum = this.params.forum;

  readonly form = new CoreForm<AddonModForumEditWork>({
    offline: inject(AddonModForumOfflineProvider),
    ...this.startWith(this.params.post),
    check: inject(AddonModForumHelperProvider).checkPost,
    canStillSave: async ({ work: { discussionid, postid }, siteId, preSets }) =>
      !!(await this.forums.getPost(postid, discussionid, siteId, preSets))?.canedit,
  });
  readonly data = new AddonModForumTypedPost(this.form);
  advanced?: boolean;

  /** Whoever has changed the post elsewhere must find that here, and not go on from the old text. */
  private readonly newest = new CoreLoader<AddonModForumPostRecord | undefined>({
    fetch: async ({ siteId, preSets }) => {
      const post = await this.forums.getPost(this.params.post.id!, this.params.discussionId, siteId, preSets);
      await this.form.whenBegun();

      return post;
    },
    onShown: (post) => void (post && this.form.begin({ ...this.startWith(post), askedAt: this.newest.askedAt })),
    errorMessage: 'addon.mod_forum.errorgetdiscussion',
  });

  constructor() {
    void this.newest.load();
  }

  private startWith({
    id,
    subject,
    message,
    written,
    attachments,
  }: AddonModForumPostRecord): CoreFormStart<AddonModForumEditWork> {
    const value: AddonModForumEditWork = {
      kind: 'edit',
      forumid: this.params.forum.id!,
      discussionid: this.params.discussionId,
      postid: id!,
      subject,
      // The site's filters have changed what is read. Their work must not get into the post.
      message: written || message,
    };

    return { value, files: attachments, askedAt: 0 };
  }
}
